import assert from "node:assert/strict";
import { test } from "node:test";
import { effect } from "@preact/signals";
import { call, CallFailure, channel, listen, type Message } from "./bridge.ts";
import { live } from "./live.ts";
import { program, settled } from "./test_program.ts";
import { visible } from "./visibility.ts";

test("a failed call tells what the program told", async () => {
    const cases: [unknown, { message: string; code?: string }][] = [
        [{ code: "CORE_RESTART_FAILED", detail: "no core" }, { message: "no core", code: "CORE_RESTART_FAILED" }],
        [{ detail: "no core" }, { message: "no core" }],
        ["Command x not found", { message: "Command x not found" }],
    ];
    for (const [reason, expected] of cases) {
        program(() => Promise.reject(reason));
        const failure = await call("get_app_dir").then(assert.fail, (failure) => failure);
        assert.ok(failure instanceof CallFailure);
        assert.equal(failure.message, expected.message);
        assert.equal(failure.code, expected.code);
    }
});

test("calls that the program refuses side by side wait for each other, and hold up no others", async () => {
    const asked: string[] = [];
    const answers: (() => void)[] = [];
    program((command) => (asked.push(command), new Promise((done) => answers.push(() => done(null)))));
    const calls = [call("restart_core"), call("patch_brask_config", { payload: {} }), call("install_service")];
    await settled();
    assert.deepEqual(asked, ["install_service", "restart_core"]);
    answers[1]!();
    await calls[0];
    await settled();
    assert.equal(asked.at(-1), "patch_brask_config");
    answers.forEach((answer) => answer());
    await Promise.all(calls);
});

test("events and channel messages reach their listeners, and only while they listen", () => {
    const heard: unknown[] = [];
    const { says } = program(() => null);
    const broken = listen("profile-changed", () => { throw new Error("a fault in one listener"); });
    const forget = listen("profile-changed", (uid) => heard.push(uid));
    const numbers = channel<number>((number) => heard.push(number));
    const id = Number(numbers.id.replace("__CHANNEL__:", ""));
    const report = console.error;
    console.error = () => {};
    says({ event: "profile-changed", payload: "a" }, { channel: id, message: 1 }, { event: "other", payload: 0 });
    console.error = report;
    forget();
    broken();
    numbers.close();
    says({ event: "profile-changed", payload: "b" }, { channel: id, message: 2 });
    assert.deepEqual(heard, ["a", 1]);
});

test("a live answer is asked anew after an event, once for many, and keeps its last good value", async () => {
    const answers: (() => unknown)[] = [
        () => "first",
        () => "second",
        () => Promise.reject("gone"),
    ];
    let asked = 0;
    const { says } = program(() => answers[asked++]?.());
    const changed: Message = { event: "tolmo://refresh-profiles", payload: null };
    const folder = live(() => call("get_app_dir"), "tolmo://refresh-profiles");
    assert.equal(asked, 0, "nobody looks yet");

    const seen: unknown[] = [];
    const leave = effect(() => void seen.push([folder.value.answer, folder.value.failure?.message]));
    await null;
    says(changed, changed, changed); // while the first question is still open
    await settled();
    says(changed);
    await settled();
    leave();
    says(changed);
    await settled();
    assert.equal(asked, 3);
    assert.deepEqual(seen, [
        [undefined, undefined],
        ["first", undefined],
        ["second", undefined],
        ["second", "gone"],
    ]);
});

test("a refresh waits for an answer that is newer than itself, and a hidden page asks only when it is back", async () => {
    let asked = 0;
    const { says } = program(() => settled().then(() => `answer ${++asked}`));
    const folder = live(() => call("get_app_dir"), "tolmo://refresh-profiles");
    const leave = effect(() => void folder.value);
    await null; // the first question is under way
    await folder.refresh();
    assert.equal(folder.value.answer, "answer 2");

    visible.value = false;
    says({ event: "tolmo://refresh-profiles", payload: null });
    await settled().then(settled);
    assert.equal(asked, 2);
    visible.value = true;
    await settled().then(settled);
    assert.equal(folder.value.answer, "answer 3");
    leave();
});
