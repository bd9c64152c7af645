import assert from "node:assert/strict";
import { test } from "node:test";
import { lineOf } from "../../failure.ts";
import { checkPacScript } from "./pac.ts";
import { combinationOf, dashboardAddress, isBypassEntry, isSameCombination, leavesTypingAlone, readHotkeys, storedHost, writeHotkeys } from "./values.ts";

test("the bypass list takes names and addresses", () => {
    for (const entry of ["<local>", "*.example.com", ".lan", "10.*", "192.168.0.0/16", "::1", "fe80::/10", "a:8080", "例子.cn"]) assert.ok(isBypassEntry(entry), entry);
    for (const entry of ["a b", "http://a", "a..b", "<b>", "a/b"]) assert.ok(!isBypassEntry(entry), entry);
});

test("a PAC script is refused with the place of its error, and an empty one stands for the usual one", () => {
    for (const script of ["", "function FindProxyForURL(url, host) {\n  return 'DIRECT';\n}"]) checkPacScript(script);
    assert.throws(() => checkPacScript("function FindProxyForURL(url, host) {\n  return 'DIRECT' +;\n}"), (error) => lineOf(error) === 2);
    for (const value of ["(url, host) => 'DIRECT'", "function () {}", "choose"])
        for (const target of ["var FindProxyForURL", "FindProxyForURL", "this.FindProxyForURL"]) checkPacScript(`${target} = ${value}`);
    for (const script of ["var a = 1", "// FindProxyForURL", "var FindProxyForURL = 3", "FindProxyForURL('a', 'b')", "var FindProxyForURL"])
        assert.throws(() => checkPacScript(script), /FindProxyForURL/, script);
});

test("hosts and dashboards get the form that others read", () => {
    assert.deepEqual([" ::1", "[::1]", "box", ""].map(storedHost), ["[::1]", "[::1]", "box", "127.0.0.1"]);
    assert.equal(dashboardAddress("http://d/#%host:%port/%secret", "[::]:9097", "a&%port"), "http://d/#127.0.0.1:9097/a%26%25port");
});

test("a hotkey is a combination that typing doesn't need, however it is spelled", () => {
    const press = (code: string, more = {}) => combinationOf({ code, ctrlKey: false, altKey: false, shiftKey: false, metaKey: false, ...more });
    assert.equal(press("KeyD", { ctrlKey: true, shiftKey: true }), "Ctrl+Shift+D");
    assert.deepEqual([press("F9"), press("KeyD", { shiftKey: true }), press("ControlLeft", { ctrlKey: true })], ["F9", undefined, undefined]);
    assert.deepEqual(["D", "Shift+D", "shift + numpad1", "F9", "Shift+f12", "Ctrl+D", "cmdorctrl+keyf"].map(leavesTypingAlone),
        [false, false, false, true, true, true, true]);
    assert.ok(isSameCombination("shift+CmdOrCtrl+KeyD", "Ctrl+Shift+D"));
    assert.ok(!isSameCombination("Ctrl+Numpad1", "Ctrl+Digit1"));
    assert.deepEqual(writeHotkeys(readHotkeys(["quit, Ctrl+Q", "broken", "a,F1"]).set("a", "")), ["quit,Ctrl+Q"]);
});
