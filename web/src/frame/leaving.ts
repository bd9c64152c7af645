// The program would end or close the window, with text in it that isn't saved: the user decides, as after Esc.
import { call, listen } from "../bridge.ts";
import { confirmDiscarding, isEditing } from "../parts/dialog.tsx";
import type { Leaving } from "../program.ts";

const tellOfEdits = (unsaved = isEditing.peek()) => call("mark_unsaved_edits", { unsaved });

export function followLeaving() {
    let wanted: Leaving | undefined;
    isEditing.subscribe((unsaved) => void tellOfEdits(unsaved).catch(console.error));
    listen("tolmo://leave-wanted", async (leaving) => {
        void tellOfEdits(); // or the program takes the page for dead, and doesn't wait
        const isAsking = wanted !== undefined;
        wanted = leaving;
        if (isAsking) return;
        const agreed = await confirmDiscarding();
        const latest = wanted;
        wanted = undefined;
        if (!agreed) return;
        await tellOfEdits(false);
        await call(latest).catch(console.error);
        await tellOfEdits(); // the program has called it off, so nothing is lost
    });
}
