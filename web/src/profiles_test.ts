import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { notices } from "./notices.ts";
import * as profiles from "./profiles.ts";
import { program } from "./test_program.ts";

const item = (uid: string, type = "local") => ({ uid, type, name: `the ${uid}`, desc: null, updated: null });
let stored: { current: string | null; items: ReturnType<typeof item>[] };
let outcome: object;
let refusal: Error | undefined; // of a removal
let asked: string[];
let says: ReturnType<typeof program>["says"];

beforeEach(async () => {
    asked = [];
    outcome = { status: "valid" };
    refusal = undefined;
    notices.value = [];
    ({ says } = program((command, args) => {
        asked.push(command);
        if (command === "get_profiles") return structuredClone(stored);
        if (command === "create_profile") stored.items.push(item("new"));
        if (command === "delete_profile") {
            if (refusal) throw refusal;
            stored.items = stored.items.filter(({ uid }) => uid !== args.index);
        }
        return outcome;
    }));
    stored = { current: "a", items: [item("Merge", "merge"), item("a"), item("b", "remote")] };
    await profiles.list.refresh();
});
const shown = () => profiles.profiles.value.map(({ uid }) => uid).join(" ");

test("a profile that the core refuses is not used, and the user learns why", async () => {
    assert.equal(shown(), "a b");
    outcome = { status: "invalid", message: "no such node" };
    await profiles.use(profiles.profiles.value[1]!);
    assert.deepEqual(notices.value.map(({ text, reason }) => [text, reason]), [['"the b" cannot be used', "no such node"]]);
    assert.equal(profiles.next.value, undefined);
});

test("of a profile that can't be read, the user learns the line", async () => {
    outcome = { status: "invalid", message: 'failed to read current profile "b"' };
    const used = profiles.use(profiles.profiles.value[1]!);
    says({ event: "tolmo://notice-message", payload: ["config_validate::yaml_syntax_error", "bad at line 2"] });
    await used;
    assert.equal(notices.value[0]!.reason, "bad at line 2");
});

test("the first profile is used at once, others when the user says so", async () => {
    assert.ok(await profiles.create("new", "proxies: []"));
    assert.ok(!asked.includes("patch_profiles_config"));
    stored = { current: null, items: [] };
    await profiles.create("new", "proxies: []");
    assert.ok(asked.includes("patch_profiles_config"));
});

test("a profile in use that can't go stays, and the user learns what to do", async () => {
    await profiles.remove(profiles.profiles.value[1]!);
    assert.equal(shown(), "a");
    refusal = new Error("no such node");
    await profiles.remove(profiles.profiles.value[0]!);
    assert.equal(shown(), "a");
    assert.match(notices.value[0]!.text, /^"the a" is in use .* Switch to another profile/);
});
