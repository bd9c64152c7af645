import assert from "node:assert/strict";
import { test } from "node:test";
import { CallFailure } from "./bridge.ts";
import { notices, tellFailure } from "./notices.ts";
import { program, settled } from "./test_program.ts";

test("a notice is announced to screen readers once, each time that it is told", async () => {
    const announced: unknown[] = [];
    program((command, { text }) => command === "announce" && announced.push(text));
    for (let i = 0; i < 2; i++) tellFailure("It didn't work.", new CallFailure({ code: "PROFILE_IMPORT_FAILED", detail: "no route" }));
    await settled();
    assert.equal(notices.value.length, 1);
    assert.deepEqual(announced, Array(2).fill("It didn't work.\nno route\nCheck the address and your connection."));
});
