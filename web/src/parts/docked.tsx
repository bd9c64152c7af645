// Messages that appear by themselves, and take their room from the page so that they cover no button for long.
//
// They lie over the page until the pointer rests. If the page moved at once, a quick click would hit another row than
// the one that the user aimed at.
import { useSignal } from "@preact/signals";
import type { ComponentProps } from "preact";
import { useEffect, useRef } from "preact/hooks";
import { useSize } from "./layout.tsx";

const restsAfter = 700; // milliseconds without a movement or click
const movements = ["pointermove", "pointerdown", "pointerup"] as const;

function whenPointerRests(act: () => void): () => void {
    let timer: ReturnType<typeof setTimeout>;
    function wait() {
        clearTimeout(timer);
        timer = setTimeout(end, restsAfter);
    }
    function end() {
        stop();
        act();
    }
    function stop() {
        clearTimeout(timer);
        for (const movement of movements) removeEventListener(movement, wait, true);
    }
    for (const movement of movements) addEventListener(movement, wait, true);
    wait();
    return stop;
}

interface Props extends ComponentProps<"div"> {
    takesRoom?: boolean;
    "data-position"?: string;
}

export function Docked({ takesRoom = true, ...place }: Props) {
    const messages = useRef<HTMLDivElement>(null);
    const { height } = useSize(messages);
    const wanted = takesRoom ? height : 0;
    const room = useSignal(0);
    useEffect(() => wanted === room.peek() ? undefined : whenPointerRests(() => void (room.value = wanted)), [wanted]);
    return (
        <>
            <div class="room" data-position={place["data-position"]} style={{ height: `${room.value}px` }} />
            <div {...place} ref={messages} />
        </>
    );
}
