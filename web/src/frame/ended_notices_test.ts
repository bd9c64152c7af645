import assert from "node:assert/strict";
import { test } from "node:test";
import { notices } from "../notices.ts";
import { rebuild } from "../pages/profiles/state.ts";
import { offerServiceUpdates } from "../parts/service_dialog.tsx";
import { program, settled } from "../test_program.ts";
import { t } from "../texts.ts";
import { visible } from "../visibility.ts";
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

test("the service's update is offered once the window is seen, and no longer once it is installed", async () => {
    let serviceHasUpdate = true;
    const offers = [true, false];
    const answers: Record<string, () => unknown> = { get_runtime_state: () => ({ serviceHasUpdate }), take_service_update_offer: () => offers.shift() };
    const { says } = program((command) => answers[command]?.() ?? null);
    const told = async () => {
        says({ event: "tolmo://run-state-changed", payload: null });
        await settled();
        return notices.value.map(({ text, remedy }) => [text, remedy?.label]);
    };
    visible.value = false;
    offerServiceUpdates();
    followEndings();
    assert.deepEqual(await told(), []);
    visible.value = true;
    assert.deepEqual(await told(), [[t("service_has_update"), t("reinstall_service")]]);
    serviceHasUpdate = false;
    assert.deepEqual(await told(), []);
});
