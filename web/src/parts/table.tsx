// A table on a VirtualList. It drops the columns that don't fit, and shows `empty` while it has no rows.
// The caller sorts, by the `order` that a click on a heading sets.
import type { Signal } from "@preact/signals";
import type { ComponentChildren, RefObject } from "preact";
import { useEffect, useRef } from "preact/hooks";
import { t, type TextName } from "../texts.ts";
import { pointerRests } from "./docked.tsx";
import { type HeldRows, holdRows } from "./held_rows.ts";
import { Icon } from "./icon.tsx";
import { useSize } from "./layout.tsx";
import { type ListProps, VirtualList } from "./virtual_list.tsx";

export interface Column<T, Name extends TextName = TextName> {
    name: Name;
    width: number; // the least, in pixels
    grows?: number; // its share of the rest
    rank?: number; // the column with the highest is dropped first; without one, never
    numeric?: boolean;
    cell(item: T): ComponentChildren;
}

export interface Order<Name> {
    by: Name;
    descending: boolean;
}

const gap = 12;
const padding = 30;

const fits = (columns: readonly Column<never>[], width: number) =>
    columns.reduce((sum, column) => sum + column.width + gap, padding - gap) <= width;

function fitting<C extends Column<never>>(columns: readonly C[], width: number): readonly C[] {
    const last = Math.max(...columns.map(({ rank = 0 }) => rank));
    return fits(columns, width) || last === 0 ? columns : fitting(columns.filter(({ rank }) => rank !== last), width);
}

// Columns that can't be dropped share what there is.
const templateOf = (columns: readonly Column<never>[], width: number) => columns.map((column) =>
    !fits(columns, width) ? `minmax(0, ${column.width}fr)` : column.grows ? `minmax(${column.width}px, ${column.grows}fr)` : `${column.width}px`).join(" ");

interface Rows<T> extends Omit<ListProps<T>, "children" | "rowHeight"> {
    isSteady?: boolean; // for rows that come, go and move by themselves: none leaves its place below the pointer
}

interface Props<T, Name extends TextName> extends Rows<T> {
    columns: readonly Column<T, Name>[];
    order?: Signal<Order<Name>>;
    empty: ComponentChildren;
}

const rowHeight = 30;

const hasMarkedText = (list: Element) => !getSelection()!.isCollapsed && list.contains(getSelection()!.anchorNode);

// While the pointer moves over the list, the user aims at one of the rows in view, and all of these keep their places. So they
// do while text is marked, since WebKit unmarks what is moved in the document. Once the pointer rests, only its row does.
function useHeldRows<T>(place: RefObject<HTMLElement | null>, { items, keyOf, resetOn, isSteady }: Rows<T>): HeldRows<T> {
    const last = useRef({ items, resetOn, held: holdRows(items, items, 0, 0, keyOf) });
    if (items !== last.current.items) {
        const list = isSteady && resetOn === last.current.resetOn ? place.current?.querySelector(".virtual-list") : null;
        const pointedAt = list?.querySelector("[role=row]:hover");
        let [first, end] = [0, 0];
        if (list && (hasMarkedText(list) || pointedAt && !pointerRests())) {
            const { scrollTop, clientHeight } = list;
            [first, end] = [Math.floor(scrollTop / rowHeight), Math.ceil((scrollTop + clientHeight) / rowHeight)];
        } else if (pointedAt) {
            end = Number(pointedAt.getAttribute("aria-rowindex"));
            first = end - 1;
        }
        last.current = { items, resetOn, held: holdRows(last.current.held.rows, items, first, end, keyOf) };
    }
    return last.current.held;
}

// By itself, WebKit keeps text marked when the mouse is pressed beside it, as on a button.
function useUnmarking(place: RefObject<HTMLElement | null>) {
    useEffect(() => {
        function unmark({ target }: MouseEvent) {
            if (hasMarkedText(place.current!) && !(target as Element).closest("[role=gridcell]")) getSelection()!.removeAllRanges();
        }
        addEventListener("mousedown", unmark);
        return () => removeEventListener("mousedown", unmark);
    }, []);
}

// By itself, WebKit also copies and drags the line breaks between the pieces of a CutName.
const hand = (to: DataTransfer | null) => to!.setData("text/plain", String(getSelection()).replace(/\n+$/, "")); // a triple click marks up to the next line

function copyAsMarked(event: ClipboardEvent) {
    hand(event.clipboardData);
    event.preventDefault();
}

export function Table<T, Name extends TextName>({ columns, order, empty, ...list }: Props<T, Name>) {
    const place = useRef<HTMLDivElement>(null);
    const { width } = useSize(place);
    const shown = fitting(columns, width);
    const { rows, ended } = useHeldRows(place, list);
    useUnmarking(place);
    const row = (item: T) => shown.map(({ name, numeric, cell }) =>
        <div key={name} role="gridcell" data-numeric={numeric} data-ended={ended.has(item) || undefined}>{cell(item)}</div>);
    return (
        <div class="table panel fill" ref={place} onCopy={copyAsMarked} onDragStart={({ dataTransfer }) => hand(dataTransfer)} style={{ "--columns": templateOf(shown, width) }}>
            <div class="table-head" role="row">{shown.map((column) => <Heading key={column.name} column={column} order={order} />)}</div>
            {rows.length === 0 ? empty : <VirtualList {...list} items={rows} rowHeight={rowHeight}>{row}</VirtualList>}
        </div>
    );
}

function Heading<Name extends TextName>({ column: { name, numeric }, order }: { column: Column<never, Name>; order?: Signal<Order<Name>> }) {
    if (!order) return <div role="columnheader" data-numeric={numeric}>{t(name)}</div>;
    const { by, descending } = order.value;
    const sort = () => void (order.value = { by: name, descending: by === name ? !descending : numeric ?? false });
    return (
        <div role="columnheader" data-numeric={numeric} aria-sort={by === name ? (descending ? "descending" : "ascending") : undefined}>
            <button title={t(name)} onClick={sort}>{by === name && <Icon name={descending ? "down" : "up"} />}{t(name)}</button>
        </div>
    );
}
