// An icon that a profile or the user names: a web address, a data address, or the text of an SVG. The program draws it,
// since a file of a kilobyte can ask for any amount of memory.
import { useSignal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { call } from "../bridge.ts";

const shownSide = 24; // as in layout.css

const drawn = new Map<string, Promise<string | null>>();

function drawOnce(source: string, side: number): Promise<string | null> {
    const key = `${side} ${source}`;
    const drawing = drawn.get(key) ?? call("draw_icon", { source, side }).catch(() => {
        drawn.delete(key); // so that the next visit downloads it again
        return null;
    });
    drawn.set(key, drawing);
    return drawing;
}

export function OutsideIcon({ source }: { source: string }) {
    const shown = useSignal<{ source: string; address: string | null } | undefined>(undefined);
    const side = Math.ceil(shownSide * devicePixelRatio);
    useEffect(() => {
        void drawOnce(source, side).then((address) => void (shown.value = { source, address }));
    }, [source, side]);
    const address = shown.value?.source === source && shown.value.address;
    return address ? <img class="outside-icon" alt="" src={address} /> : null;
}
