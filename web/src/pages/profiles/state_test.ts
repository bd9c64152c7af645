import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { attempt } from "../../action.ts";
import { followProgramNotices } from "../../frame/program_notices.ts";
import { notices } from "../../notices.ts";
import { profileList, profiles } from "../../profile_list.ts";
import { program, settled } from "../../test_program.ts";
import { t } from "../../texts.ts";
import { create, tryToUse } from "./adding.ts";
import { rebuild, refusalOf, remove, saveFile, switchingTo, update, use } from "./state.ts";

const item = (uid: string, type = "local") => ({ uid, type, name: `the ${uid}`, desc: null, updated: null });
let stored: { current: string | null; items: ReturnType<typeof item>[] };
let outcome: object;
let asked: string[];
let says: ReturnType<typeof program>["says"];

beforeEach(async () => {
    asked = [];
    outcome = { status: "valid" };
    notices.value = [];
    ({ says } = program((command) => {
        asked.push(command);
        if (command === "get_profiles") return structuredClone(stored);
        if (command === "create_profile") stored.items.push(item("new"));
        return command.startsWith("take_") ? null : outcome;
    }));
    stored = { current: "a", items: [item("Merge", "merge"), item("a"), item("b", "remote")] };
    await profileList.refresh();
    await settled();
});
const shown = () => profiles.value.map(({ uid }) => uid).join(" ");

const useB = () => attempt("unusable", () => use(profiles.value[1]!));
const told = () => notices.value.map(({ text, reason }) => [text, reason]);
followProgramNotices(settled());

test("a profile that the core refuses is not used, and the user learns why", async () => {
    assert.equal(shown(), "a b");
    const said = 'proxy "x" not found';
    outcome = { status: "invalid", kind: "coreRejected", message: `Start\n${said}`, fault: { kind: "coreRejected", values: { said } } };
    await useB();
    assert.deepEqual(told(), [["unusable", 'proxy "x" not found']]);
    assert.equal(switchingTo.value, undefined);
});

test("a new profile is used at once only if none is in use", async () => {
    await create({ item: { type: "local" } });
    assert.ok(!asked.includes("patch_profiles_config"));
    stored = { current: null, items: [] };
    await create({ item: { type: "local" } });
    assert.ok(asked.includes("patch_profiles_config"));
});

test("of new profiles that come together, the current one is used; none takes the place of one chosen meanwhile", async () => {
    for (const [isNew, expected] of [[true, ["a"]], [false, []]] as const) {
        stored = { current: null, items: isNew ? [] : [item("a")] };
        const used: unknown[] = [];
        program((command, args) => {
            if (command === "create_profile") stored = { current: "a", items: [item("a"), item("new")] };
            if (command === "patch_profiles_config") used.push((args.profiles as { current: string }).current);
            return structuredClone(stored);
        });
        assert.equal((await create({ item: { type: "remote" } }))?.uid, "new");
        assert.deepEqual(used, expected);
    }
});

test("an update that is saved but refused is told by the banner alone, any other failure by a notice", async () => {
    const saved = { kind: "profileNotApplied" };
    for (const [fault, profileProblem, isTold] of [[saved, { reason: "no such proxy", kind: "updateRefused" }, false], [saved, null, true],
        [undefined, { reason: "no such proxy", kind: "updateRefused" }, true]] as const) {
        program((command) => {
            if (command === "update_profile") throw { code: "PROFILE_UPDATE_FAILED", detail: "no such proxy", fault };
            return command === "get_runtime_state" ? { mode: "Sidecar", profileProblem } : structuredClone(stored);
        });
        notices.value = [];
        await attempt("not updated", () => update(profiles.value[1]!));
        assert.equal(notices.value.length > 0, isTold);
    }
});

test("a notice of a refused configuration goes once the core has taken one over", async () => {
    says({ event: "tolmo://notice-message", payload: ["config_validate::error", "no such proxy", { values: { item: "b" } }] });
    await settled();
    assert.deepEqual([told(), notices.value[0]!.about!()], [[[t("profile_refused"), "no such proxy"]], "the b"]);
    await rebuild();
    assert.deepEqual(told(), []);
});

test("the notice of a profile that can't be used goes once that one is edited or deleted, and no other's", async () => {
    const [a, b] = profiles.value;
    for (const end of [() => saveFile("b", ""), () => remove(b!)]) {
        outcome = { status: "invalid", kind: "coreRejected", message: "no such proxy" };
        for (const profile of [a!, b!]) await tryToUse(profile);
        outcome = { status: "valid" };
        await end();
        assert.deepEqual(told().map(([text]) => text), [refusalOf(a!)]);
    }
});
