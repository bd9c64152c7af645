// A long list of rows of one height, of which only those in view exist:
//
//     <VirtualList items={connections} rowHeight={40} keyOf={(c) => c.id} label={t("connections")}>
//         {(connection) => <Connection of={connection} />}
//     </VirtualList>
//
// With `headingOf`, the heading of the uppermost row stays in view. A heading is its own heading.
import { useSignal } from "@preact/signals";
import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import "./virtual_list.css";

interface Props<T> {
    items: readonly T[];
    rowHeight: number;
    keyOf(item: T): string | number;
    headingOf?(item: T): T;
    label: string;
    children(item: T): ComponentChildren;
}
const spare = 4; // rows above and below the view, so that a quick scroll meets no gap

export function VirtualList<T>({ items, rowHeight, keyOf, headingOf, label, children }: Props<T>) {
    const view = useRef<HTMLDivElement>(null);
    const top = useSignal(0);
    const height = useSignal(0);
    useLayoutEffect(() => {
        const watch = new ResizeObserver(() => void (height.value = view.current!.clientHeight));
        watch.observe(view.current!);
        return () => watch.disconnect();
    }, []);

    const first = Math.max(0, Math.floor(top.value / rowHeight) - spare);
    const last = Math.ceil((top.value + height.value) / rowHeight) + spare;
    const uppermost = items[Math.floor(top.value / rowHeight)];
    const heading = headingOf && uppermost && headingOf(uppermost);
    return (
        <div class="virtual-list" ref={view} onScroll={() => void (top.value = view.current!.scrollTop)} tabIndex={0} role="list" aria-label={label}>
            <div style={{ height: `${items.length * rowHeight}px` }}>
                {heading && (
                    <div key={keyOf(heading)} class="heading" role="listitem" style={{ height: `${rowHeight}px` }}>{children(heading)}</div>
                )}
                {items.slice(first, last).map((item, at) => item !== heading && (
                    <div key={keyOf(item)} role="listitem" aria-setsize={items.length} aria-posinset={first + at + 1}
                        style={{ height: `${rowHeight}px`, top: `${(first + at) * rowHeight}px` }}>
                        {children(item)}
                    </div>
                ))}
            </div>
        </div>
    );
}
