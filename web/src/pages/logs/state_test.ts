import assert from "node:assert/strict";
import { test } from "node:test";
import { clear, level, shownLines, takeFromFeed, takePrinted } from "./state.ts";

const printed = (second: number, level: string, text: string) => `time="${new Date(1e12 + second * 1000).toISOString()}" level=${level} msg="${text}"`;
const shown = () => shownLines.value.map(({ text }) => text);

test("printed lines show once, not again after clearing, and only the last 5,000", () => {
    const first = [printed(1, "info", 'a \\"b\\"'), printed(2, "fatal", "c"), "panic: d"];
    takePrinted(first);
    takePrinted([...first, printed(3, "warning", "e")]);
    assert.deepEqual(shown(), ['a "b"', "c", "panic: d", "e"]);
    level.value = "error";
    assert.deepEqual(shown(), ["c"]);
    clear();
    takePrinted(first);
    assert.deepEqual(shown(), []);
    takePrinted(Array.from({ length: 6000 }, (_, at) => printed(4 + at, "error", `${at}`)));
    assert.deepEqual([shown().length, shown()[0]], [5000, "1000"]);
});

test("lines that the feed brings too, before or after the printed ones, show once", () => {
    clear();
    const at = Math.ceil((Date.now() - 1e12) / 1000);
    takePrinted([printed(at - 1, "error", "c"), printed(at, "error", "a"), printed(at, "error", "b"), printed(at, "error", "b")], 1e12 + at * 1000);
    for (const payload of ["b", "a", "b", "b", "c"]) takeFromFeed({ type: "error", payload });
    takePrinted([]);
    assert.deepEqual(shown(), ["c", "a", "b", "b", "b", "c"]);
});
