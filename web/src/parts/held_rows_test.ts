import assert from "node:assert/strict";
import { test } from "node:test";
import { holdRows } from "./held_rows.ts";

test("rows come, go and move around those that keep their places", () => {
    const cases: [before: string, now: string, held: [number, number], rows: string, ended: string][] = [
        ["abc", "abc", [0, 0], "abc", ""],
        ["abc", "xyabc", [1, 2], "xbyac", ""],
        ["abc", "cba", [0, 1], "acb", ""],
        ["abc", "xac", [1, 2], "xbac", "b"],
        ["abcd", "d", [3, 4], "abcd", "abc"],
        ["abcd", "xd", [2, 3], "xdc", "c"],
        ["abcdef", "fxyecba", [1, 4], "fbcdxyea", "d"],
        ["ab", "", [1, 2], "ab", "ab"],
    ];
    for (const [before, now, [first, end], rows, ended] of cases) {
        const held = holdRows([...before], [...now], first, end, (row) => row);
        assert.deepEqual([held.rows.join(""), [...held.ended].join("")], [rows, ended], `${before} → ${now}`);
    }
});
