// A long list of rows of one height, of which only those in view exist:
//
//     <VirtualList items={connections} rowHeight={40} keyOf={(c) => c.id} label={t("connections")} onOpen={showDetails}>
//         {(connection) => <Connection of={connection} />}
//     </VirtualList>
//
// The list is one tab stop and keeps the focus itself, so that survives scrolling; give the buttons in its
// rows `tabIndex={-1}`. Up and down choose a row, left and right one of its buttons, and Enter clicks that
// button, or the row if it has none.
import { useSignal } from "@preact/signals";
import type { ComponentChildren, RefObject } from "preact";
import { useId, useLayoutEffect, useRef } from "preact/hooks";
import { useSize } from "./layout.tsx";
import "./virtual_list.css";

export interface ListControl {
    scrollToRow(index: number): void;
}

export interface ListProps<T> {
    items: readonly T[];
    rowHeight: number;
    keyOf(item: T): string | number;
    label: string;
    onOpen?(item: T): void;
    headingOf?(item: T): T; // the heading of the uppermost row stays in view; a heading is its own heading
    resetOn?: unknown; // when this changes, the list begins at its top again
    followsEnd?: boolean; // shows new rows at its end, until the user scrolls up
    control?: RefObject<ListControl | null>;
    children(item: T): ComponentChildren;
}

const spare = 4; // rows above and below the view, so that a quick scroll meets no gap
const clamp = (index: number, count: number) => Math.max(0, Math.min(count - 1, index));

type View = RefObject<HTMLDivElement | null>;

// Where the list is scrolled to.
function useScrolling<T>(view: View, { items, rowHeight, keyOf, resetOn, followsEnd, control }: ListProps<T>) {
    const { height } = useSize(view);
    const top = useSignal(0);
    const atEnd = useRef(true);

    function scrollTo(place: number) {
        view.current!.scrollTop = place;
        top.value = view.current!.scrollTop;
    }
    function onScroll() {
        top.value = view.current!.scrollTop;
        atEnd.current = top.value + height >= (items.length - 0.5) * rowHeight;
    }
    if (control) control.current = { scrollToRow: (index) => scrollTo(index * rowHeight) };

    useLayoutEffect(() => {
        atEnd.current = true;
        scrollTo(0);
    }, [resetOn]);

    // Rows that are dropped at the start must not move what the user is reading.
    const anchor = useRef<{ key: string | number; index: number } | undefined>(undefined);
    useLayoutEffect(() => {
        if (!followsEnd) return;
        if (atEnd.current) return scrollTo(items.length * rowHeight);
        const index = items.findIndex((item) => keyOf(item) === anchor.current?.key);
        if (index >= 0) scrollTo(view.current!.scrollTop + (index - anchor.current!.index) * rowHeight);
    }, [items, height]);
    useLayoutEffect(() => {
        const index = Math.floor(top.peek() / rowHeight);
        anchor.current = index < items.length ? { key: keyOf(items[index]!), index } : undefined;
    });

    return { top, height, scrollTo, onScroll };
}

// The row that the keys act on, and which of its buttons. It is known by its key; when it has gone, the one in its place
// takes over.
function useActiveRow<T>(view: View, { items, keyOf, resetOn }: ListProps<T>) {
    const active = useSignal<{ key: string | number; index: number; button: number } | undefined>(undefined);
    const found = active.value ? items.findIndex((item) => keyOf(item) === active.value!.key) : -1;
    const index = found < 0 && active.value ? clamp(active.value.index, items.length) : found;
    const activate = (index: number, button: number) => void (active.value = { key: keyOf(items[index]!), index, button });
    const row = () => view.current!.querySelector<HTMLElement>("[aria-selected=true]");
    const buttons = () => [...row()?.querySelectorAll("button") ?? []];

    useLayoutEffect(() => void (active.value = undefined), [resetOn]);
    useActiveDescendant(view, () => buttons()[clamp(active.peek()?.button ?? 0, buttons().length)] ?? row());

    return { index, button: active.value?.button, activate, buttons };
}

// What Enter would click is the active descendant: a screen reader reads that button, not its whole row, and hears of a
// move only by another id.
function useActiveDescendant(view: View, find: () => HTMLElement | null) {
    const listId = useId();
    const moves = useRef(0);
    useLayoutEffect(() => {
        const former = view.current!.querySelector("[data-active]");
        const target = find();
        if (target === former) return;
        former?.removeAttribute("data-active");
        former?.removeAttribute("id");
        if (!target) return view.current!.removeAttribute("aria-activedescendant");
        target.setAttribute("data-active", "");
        target.id = `${listId}-${++moves.current}`;
        view.current!.setAttribute("aria-activedescendant", target.id);
    });
}

type Scrolling = ReturnType<typeof useScrolling>;
type ActiveRow = ReturnType<typeof useActiveRow>;

function keyHandler<T>(view: View, { items, rowHeight, headingOf }: ListProps<T>, scrolling: Scrolling, active: ActiveRow) {
    const { top, height, scrollTo, onScroll } = scrolling;

    function moveTo(index: number) {
        active.activate(index, active.button ?? 0);
        const covered = headingOf && headingOf(items[index]!) !== items[index] ? rowHeight : 0;
        scrollTo(Math.min(index * rowHeight - covered, Math.max(top.value, (index + 1) * rowHeight - height)));
        onScroll();
    }

    return (event: KeyboardEvent) => {
        if (event.ctrlKey || event.altKey || items.length === 0) return;
        const page = Math.max(1, Math.floor(height / rowHeight) - 1);
        const step = { ArrowUp: -1, ArrowDown: 1, PageUp: -page, PageDown: page, Home: -Infinity, End: Infinity }[event.key];
        const sideways = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
        if (step) {
            moveTo(clamp(active.index + step, items.length));
        } else if (sideways && active.button !== undefined) {
            const count = active.buttons().length;
            const forward = getComputedStyle(view.current!).direction === "rtl" ? -1 : 1;
            active.activate(active.index, clamp(clamp(active.button, count) + sideways * forward, count));
        } else if (event.key === "Enter" || event.key === " ") {
            view.current!.querySelector<HTMLElement>("[data-active]")?.click();
        } else {
            return;
        }
        event.preventDefault();
    };
}

// The indices of the rows that exist: those in view, the active one, and the heading that stays in view.
function rowsToShow<T>({ items, rowHeight, headingOf }: ListProps<T>, { top, height }: Scrolling, active: number) {
    const uppermost = clamp(Math.floor(top.value / rowHeight), items.length);
    const heading = headingOf && items.length > 0 ? items.lastIndexOf(headingOf(items[uppermost]!), uppermost) : -1;
    const shown = new Set([heading, active]);
    for (let index = uppermost - spare; index <= uppermost + height / rowHeight + spare; index++) shown.add(index);
    return { heading, shown: [...shown].filter((index) => index >= 0 && index < items.length).sort((a, b) => a - b) };
}

// A row without buttons is itself the active descendant, so it needs a name: as soon as it exists, since Orca may keep that.
// The row's `ref` is a new function at each rendering, so the name follows the cells.
function nameRow(row: HTMLElement | null) {
    if (!row || row.querySelector("button")) return;
    row.ariaLabel = [...row.querySelectorAll("[role=gridcell]")].map((cell) => cell.textContent).join(", ");
}

export function VirtualList<T>(props: ListProps<T>) {
    const { items, rowHeight, keyOf, label, onOpen, children } = props;
    const view = useRef<HTMLDivElement>(null);
    const scrolling = useScrolling(view, props);
    const active = useActiveRow(view, props);
    const { heading, shown } = rowsToShow(props, scrolling, active.index);

    function onFocusIn({ target }: FocusEvent) {
        if (target !== view.current) view.current!.focus({ preventScroll: true });
        else if (active.index < 0 && items.length > 0 && view.current!.matches(":focus-visible")) active.activate(clamp(Math.ceil(scrolling.top.value / rowHeight), items.length), 0);
    }

    function onClick({ currentTarget, target, detail }: MouseEvent, index: number) {
        const buttons = [...(currentTarget as Element).querySelectorAll("button")];
        active.activate(index, Math.max(0, buttons.findIndex((button) => button.contains(target as Node))));
        // By then, a click has unmarked earlier text, and a drag has marked some. 0 is for a key.
        setTimeout(() => (detail === 0 || getSelection()!.isCollapsed) && onOpen?.(items[index]!));
    }

    return (
        <div class="virtual-list" ref={view} tabIndex={0} role="grid" aria-label={label} aria-rowcount={items.length}
            onScroll={scrolling.onScroll} onKeyDown={keyHandler(view, props, scrolling, active)} onFocusIn={onFocusIn}>
            <div style={{ height: `${items.length * rowHeight}px` }}>
                {shown.map((index) => (
                    <div key={keyOf(items[index]!)} ref={(row) => nameRow(row)} role="row" aria-rowindex={index + 1}
                        aria-selected={index === active.index} data-heading={index === heading || undefined} onClick={(click) => onClick(click, index)}
                        style={{ height: `${rowHeight}px`, top: index === heading ? 0 : `${index * rowHeight}px` }}>
                        {children(items[index]!)}
                    </div>
                ))}
            </div>
        </div>
    );
}
