// An icon that a profile or the user names: a web address, a data address, or the text of an SVG.
import { useSignal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { drawPicture } from "../pictures.ts";

const shownSide = 24; // as in layout.css

export function OutsideIcon({ source }: { source: string }) {
    const shown = useSignal<{ source: string; address?: string } | undefined>(undefined);
    const side = Math.ceil(shownSide * devicePixelRatio);
    useEffect(() => {
        void drawPicture(source, side, side).then((picture) => void (shown.value = { source, address: picture?.address }));
    }, [source, side]);
    const address = shown.value?.source === source && shown.value.address;
    return address ? <img class="outside-icon" alt="" src={address} /> : null;
}
