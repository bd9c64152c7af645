import assert from "node:assert/strict";
import { test } from "node:test";
import { notices } from "../notices.ts";
import { rebuild } from "../pages/profiles/state.ts";
import { program, settled } from "../test_program.ts";
import { t } from "../texts.ts";
import { followEndings } from "./ended_notices.ts";
import { followProgramNotices } from "./program_notices.ts";

test("that a script fails is told until it works, however often the configuration is built", async () => {
    let level = "exception";
    const answers: Record<string, () => unknown> = {
        get_runtime_logs: () => ({ Script: [[level, "oops"]] }),
        enhance_profiles: () => ({ status: "valid" }),
        take_document_notices: () => [],
    };
    const { says } = program((command) => answers[command]?.() ?? null);
    const told = async () => {
        await rebuild();
        says({ event: "tolmo://refresh-brask-config", payload: null });
        await settled();
        return notices.value.map(({ text }) => text);
    };
    followProgramNotices(Promise.resolve());
    followEndings();
    await settled();
    says({ event: "tolmo://notice-message", payload: ["config_validate::script_error", "Script.js: oops"] });
    assert.deepEqual(await told(), [t("script_has_error")]);
    level = "log";
    assert.deepEqual(await told(), []);
});
