// The program would end or close the window, with text in it that isn't saved: the user decides, as after Esc.
import { call, listen } from "../bridge.ts";
import { confirmDiscarding, isEditing } from "../parts/dialog.tsx";

const tellOfEdits = (unsaved = isEditing.peek()) => call("mark_unsaved_edits", { unsaved });

export function followLeaving() {
    let isAsking = false;
    isEditing.subscribe((unsaved) => void tellOfEdits(unsaved).catch(console.error));
    listen("tolmo://leave-wanted", async (leave) => {
        void tellOfEdits(); // or the program takes the page for dead, and doesn't wait
        if (isAsking) return;
        isAsking = true;
        const agreed = await confirmDiscarding();
        isAsking = false;
        if (!agreed) return;
        await tellOfEdits(false);
        await call(leave).catch(console.error);
        await tellOfEdits(); // the program has called it off, so nothing is lost
    });
}
