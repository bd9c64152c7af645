// Messages that appear by themselves, and take their room from the page so that they cover no button for long.
//
// They lie over the page for as long as the pointer is on it: if the page moved, the next click would hit another row than
// the one that the user aims at. To reach what a message covers, the pointer leaves the page for that message, and then the
// page makes room. So it does for the Tab key, which may lead to a covered button, and when the user scrolls or opens
// another page, since then all moves anyway.
import { useSignal } from "@preact/signals";
import type { ComponentProps } from "preact";
import { useEffect, useLayoutEffect, useRef } from "preact/hooks";
import { path } from "../route.ts";
import { useSize } from "./layout.tsx";

const restsAfter = 700; // milliseconds without a movement or click
const movements = ["pointermove", "pointerdown", "pointerup"] as const;

// The page that the pointer was last moved on. One that has opened under the pointer doesn't count.
let aimedAt: Element | null = null;
let movedAt = -Infinity;
const isOnPage = () => aimedAt?.matches(":hover") === true;
export const pointerRests = () => performance.now() - movedAt > restsAfter;

export function followPointer() {
    addEventListener("pointermove", ({ target, movementX, movementY }) => {
        if (!movementX && !movementY) return;
        aimedAt = (target as Element).closest(".page");
        movedAt = performance.now();
    }, true);
    for (const type of ["wheel", "pointerdown"]) addEventListener(type, () => void (movedAt = performance.now()), { capture: true, passive: true });
}

export function whenPageMayMove(act: () => void, isAimedAt = isOnPage): () => void {
    let timer: ReturnType<typeof setTimeout>;
    function wait() {
        clearTimeout(timer);
        timer = setTimeout(() => isAimedAt() ? wait() : end(), restsAfter);
    }
    function end() {
        stop();
        act();
    }
    function onKeyDown({ key }: KeyboardEvent) {
        if (key === "Tab") end();
    }
    function stop() {
        clearTimeout(timer);
        for (const movement of movements) removeEventListener(movement, wait, true);
        removeEventListener("keydown", onKeyDown, true);
        removeEventListener("wheel", end, true);
    }
    for (const movement of movements) addEventListener(movement, wait, true);
    addEventListener("keydown", onKeyDown, true);
    addEventListener("wheel", end, true);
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
    useLayoutEffect(() => void (room.value = wanted), [path.value]);
    useEffect(() => wanted === room.peek() ? undefined : whenPageMayMove(() => void (room.value = wanted)), [wanted]);
    return (
        <>
            <div class="room" data-position={place["data-position"]} style={{ height: `${room.value}px` }} />
            <div {...place} ref={messages} />
        </>
    );
}
