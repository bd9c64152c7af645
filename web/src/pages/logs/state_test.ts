import assert from "node:assert/strict";
import { test } from "node:test";
import { clear, level, shownLines, takePrinted } from "./state.ts";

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

test("lines that the feed brings while the printed ones are fetched show once too", () => {
    clear();
    const at = (Date.now() - 1e12) / 1000;
    const line = (payload: string) => ({ type: "error", payload });
    takePrinted([printed(at, "error", "a"), printed(at, "error", "b"), printed(at, "error", "b")], ["b", "b", "b", "c"].map(line));
    assert.deepEqual(shown(), ["a", "b", "b", "b", "c"]);
});
