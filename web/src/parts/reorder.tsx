// A list whose items are moved by their handle: by dragging it, or with the arrow keys.
import { useSignal } from "@preact/signals";
import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { t } from "../texts.ts";
import { ItemName } from "./button.tsx";
import { Icon } from "./icon.tsx";
import { useKeptFocus } from "./kept_focus.ts";

export function moved<T>(items: readonly T[], from: number, to: number): T[] {
    const result = [...items];
    result.splice(to, 0, ...result.splice(from, 1));
    return result;
}

interface Props<T> {
    items: readonly T[];
    keyOf(item: T, index: number): string | number;
    nameOf(item: T): string;
    onMove(from: number, to: number): unknown;
    children(item: T, handle: ComponentChildren, index: number): ComponentChildren;
}

export function Reorder<T>({ items, keyOf, nameOf, onMove, children }: Props<T>) {
    const list = useRef<HTMLUListElement>(null);
    useKeptFocus(list);
    const drag = useSignal<{ from: number; to: number } | undefined>(undefined);

    // The focus follows an item that was moved with the keys, once the list shows it in its new place.
    const follow = useRef<{ name: string; to: number } | undefined>(undefined);
    useLayoutEffect(() => {
        const { name, to = -1 } = follow.current ?? {};
        if (to < 0 || to >= items.length || nameOf(items[to]!) !== name) return;
        list.current!.children[to]!.querySelector<HTMLElement>(".handle")!.focus();
        follow.current = undefined;
    });

    function onKeyDown(key: KeyboardEvent, from: number) {
        const to = { ArrowUp: from - 1, ArrowDown: from + 1 }[key.key];
        if (to === undefined || to < 0 || to >= items.length) return;
        key.preventDefault();
        follow.current = { name: nameOf(items[from]!), to };
        onMove(from, to);
    }
    function onPointerMove({ clientY }: PointerEvent) {
        if (!drag.value) return;
        const under = [...list.current!.children].findIndex((row) => row.getBoundingClientRect().bottom > clientY);
        drag.value = { ...drag.value, to: under < 0 ? items.length - 1 : under };
    }
    function drop() {
        if (drag.value && drag.value.from !== drag.value.to) onMove(drag.value.from, drag.value.to);
        drag.value = undefined;
    }
    const handle = (item: T, index: number) => (
        <button type="button" class="plain handle" title={t("move", { name: nameOf(item) })} onKeyDown={(key) => onKeyDown(key, index)}
            onPointerDown={(down) => { down.currentTarget.setPointerCapture(down.pointerId); drag.value = { from: index, to: index }; }}
            onPointerMove={onPointerMove} onPointerUp={drop} onPointerCancel={() => void (drag.value = undefined)}>
            <Icon name="grip" />
        </button>
    );

    const { from = -1, to = -1 } = drag.value ?? {};
    return (
        <ul class="reorder" ref={list}>
            {items.map((item, index) => (
                <li key={keyOf(item, index)} data-dragged={index === from || undefined}
                    data-drop={index === to && to !== from ? (to < from ? "before" : "after") : undefined}>
                    <ItemName.Provider value={nameOf(item)}>{children(item, handle(item, index), index)}</ItemName.Provider>
                </li>
            ))}
        </ul>
    );
}
