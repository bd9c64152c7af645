import assert from "node:assert/strict";
import { test } from "node:test";
import { differencesOf, partsOf } from "./cut_name.tsx";

test("names that differ keep the part in which they do, and their end", () => {
    const parts = (names: string[]) => {
        const differences = differencesOf(names);
        return names.map((name) => partsOf(name, differences.get(name)).map(([, text]) => text).filter(Boolean).join("·"));
    };
    assert.deepEqual(parts(["香港高速专线 01 | IEPL 游戏", "香港高速专线 02 | IEPL 游戏"]), ["香港高速专线 ·01 ·| ·IEPL 游戏", "香港高速专线 ·02 ·| ·IEPL 游戏"]);
    assert.deepEqual(parts(["Very Long Server 19", "Very Long Server 10"]), ["Very Long Se·rver 19", "Very Long Se·rver 10"]);
    assert.deepEqual(parts(["🇺🇸 New York 03 | 2x", "🇺🇸 Los Angeles 03 | 2x"]), ["🇺🇸 ·New ·York ·03 | 2x", "🇺🇸 ·Los ·Angeles ·03 | 2x"]);
    assert.deepEqual(parts(["🇭🇰 Premium relay", "🇭🇺 Premium relay"]), ["🇭🇰 ·Premiu·m relay", "🇭🇺 ·Premiu·m relay"]);
    assert.deepEqual(parts(["short"]), ["short"]);
    const endless = "x".repeat(500_000); // once took minutes to compare
    assert.ok(parts([`${endless}1 relay`, `${endless}2 relay`])[0]!.endsWith("1 relay"));
});
