import assert from "node:assert/strict";
import { test } from "node:test";
import { notices } from "../notices.ts";
import { program, settled } from "../test_program.ts";
import { followProgramNotices } from "./program_notices.ts";

test("each document that was not taken over whole is told, with what is lost and where the old file lies", async () => {
    const waiting = [
        { problem: "ValuesLost", file: "/home/me/tolmo.yaml", lost: ["a", "b", "c", "d", "e", "f"], reason: "a: invalid", copy: "/home/me/tolmo.yaml.unreadable-1" },
        { problem: "ProfilesUnlisted", file: "/home/me/profiles.yaml", lost: ["R1.yaml"], reason: "", copy: null },
        ...["a", "b", "c"].map((name) => ({ problem: "Unreadable", file: `/home/me/${name}.yaml`, lost: [], reason: "", copy: null })),
    ];
    program((command) => command === "take_document_notices" ? waiting.splice(0) : null);
    followProgramNotices(Promise.resolve());
    await settled();
    assert.deepEqual(notices.value.map(({ text, reason, advice }) => [text, reason, advice]), [
        ["“tolmo.yaml” has values that can't be read: a, b, c, d, e, …. Defaults are used for them.", "a: invalid", "The old file is kept as /home/me/tolmo.yaml.unreadable-1"],
        ["“profiles.yaml” lists no profiles, but their files are still there: R1.yaml.", undefined, undefined],
        ...["a", "b", "c"].map((name) => [`“${name}.yaml” can't be read, so it isn't in use.`, undefined, undefined]),
    ]);
});
