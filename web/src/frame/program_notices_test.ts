import assert from "node:assert/strict";
import { test } from "node:test";
import { notices } from "../notices.ts";
import { program, settled } from "../test_program.ts";
import { t } from "../texts.ts";
import { followProgramNotices } from "./program_notices.ts";

test("a kept notice shows when the page opens, and a foreign data folder also without a command that mends it", async () => {
    const waiting = new Set(["take_service_repair_notice"]);
    const { says } = program((command) => command === "take_document_notices" ? [] : waiting.delete(command) || null);
    const told = async () => (await settled(), notices.value.map(({ text }) => text));
    followProgramNotices(Promise.resolve());
    assert.deepEqual(await told(), [t("service_needs_repair")]);

    notices.value = [];
    for (const kind of ["repair_required", "app_data_not_owned"]) says({ event: "tolmo://notice-message", payload: [`service_core::${kind}`, ""] });
    assert.deepEqual(await told(), [t("data_folder_not_owned")]);
});

test("why the profile in use is not used stands in its banner alone", async () => {
    const profileProblem = { reason: "proxy 0: no port", kind: "refused" };
    const { says } = program((command) => command === "take_document_notices" ? [] : command === "get_runtime_state" ? { profileProblem } : null);
    notices.value = [];
    followProgramNotices(Promise.resolve());
    for (const reason of [profileProblem.reason, "another profile"]) says({ event: "tolmo://notice-message", payload: ["config_validate::boot_error", reason] });
    await settled();
    assert.deepEqual(notices.value.map(({ reason }) => reason), ["another profile"]);
});
