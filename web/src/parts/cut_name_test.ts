import assert from "node:assert/strict";
import { test } from "node:test";
import { CutName, differencesOf } from "./cut_name.tsx";

test("names that differ keep the part in which they do", () => {
    const halves = (names: string[]) => {
        const differences = differencesOf(names);
        return names.map((name) => {
            const parts = CutName({ name, differsAt: differences.get(name) }).props.children as { props: { children: string } }[];
            return parts.map(({ props }) => props.children).join("·");
        });
    };
    assert.deepEqual(halves(["香港高速专线 01 | IEPL 游戏", "香港高速专线 02 | IEPL 游戏"]), ["香港高速专线 ·01 | IEPL 游戏", "香港高速专线 ·02 | IEPL 游戏"]);
    assert.deepEqual(halves(["Very Long Server 19", "Very Long Server 10"]), ["Very Long Serv·er 19", "Very Long Serv·er 10"]);
    assert.deepEqual(halves(["🇭🇰 Premium relay", "🇭🇺 Premium relay"]), ["·🇭🇰 Premium relay", "·🇭🇺 Premium relay"]);
    assert.deepEqual(halves(["short"]), ["short·"]);
    const endless = "x".repeat(500_000); // took minutes
    assert.ok(halves([`${endless}1 relay`, `${endless}2 relay`])[0]!.endsWith("1 relay"));
});
