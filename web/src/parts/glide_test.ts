import assert from "node:assert/strict";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { stopGlidesByTaps } from "./glide.ts";

test("a tap chooses a row, unless the list was gliding", async () => {
    const list = Object.assign(new EventTarget(), { scrollTop: 0, contains: () => true });
    Object.assign(globalThis, { addEventListener: list.addEventListener.bind(list) });
    stopGlidesByTaps();
    const reaches = (type: string) => list.dispatchEvent(new Event(type, { cancelable: true }));
    const tap = () => ["touchstart", "mousedown", "click"].map(reaches);
    reaches("scroll");
    assert.deepEqual(tap(), [true, true, true]);
    for (let i = 0; i < 3; i++) reaches("scroll");
    assert.deepEqual(tap(), [true, false, false]);
    await sleep(200);
    assert.deepEqual(tap(), [true, true, true]);
});
