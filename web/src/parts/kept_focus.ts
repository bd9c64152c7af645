// Keeps the focus in a list when the entry that has it is removed: the same control of its neighbour gets it.
import type { RefObject } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";

const controlsIn = (entry?: Element) => [...entry?.querySelectorAll<HTMLElement>("button, input") ?? []];

export function useKeptFocus(list: RefObject<HTMLElement | null>) {
    const last = useRef<{ control: HTMLElement; place: number; entry: number } | undefined>(undefined);
    useLayoutEffect(() => {
        list.current!.addEventListener("focusin", ({ target }) => {
            const control = target as HTMLElement;
            const entries = [...list.current!.children];
            const entry = entries.findIndex((each) => each.contains(control));
            last.current = { control, place: controlsIn(entries[entry]).indexOf(control), entry };
        });
    }, []);
    useLayoutEffect(() => {
        if (!last.current || last.current.control.isConnected || document.activeElement !== document.body) return;
        const { place, entry } = last.current;
        const entries = list.current!.children;
        controlsIn(entries[Math.min(entry, entries.length - 1)])[place]?.focus();
    });
}
