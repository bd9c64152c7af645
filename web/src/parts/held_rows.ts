// Puts rows that come, go and change their order around those from `first` to `end`, which keep their places.
//
//     holdRows(["a", "b", "c"], ["new", "c", "a"], 1, 2, keyOf)       {rows: ["new", "b", "c", "a"], ended: {"b"}}
export interface HeldRows<T> {
    rows: readonly T[];
    ended: ReadonlySet<T>; // those that are only held
}

export function holdRows<T>(before: readonly T[], now: readonly T[], first: number, end: number, keyOf: (row: T) => unknown): HeldRows<T> {
    const held = new Map(before.slice(first, end).map((row) => [keyOf(row), row]));
    if (held.size === 0) return { rows: now, ended: new Set() };
    const others: T[] = [];
    const known = new Set<unknown>();
    for (const row of now) {
        const key = keyOf(row);
        known.add(key);
        if (held.has(key)) held.set(key, row);
        else others.push(row);
    }
    const above = others.splice(0, first);
    // There are too few only if as many have ended.
    const gone = above.length < first ? before.slice(0, first).filter((row) => !known.has(keyOf(row))).slice(above.length - first) : [];
    const rows = [...above, ...gone, ...held.values(), ...others];
    return { rows, ended: new Set([...gone, ...held.values()].filter((row) => !known.has(keyOf(row)))) };
}
