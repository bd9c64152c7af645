import assert from "node:assert/strict";
import { test } from "node:test";
import { attempt } from "../action.ts";
import { CallFailure } from "../bridge.ts";
import { accept } from "../failure.ts";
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

test("of a failure that a call is answered with too, the action alone tells; every other notice shows", async () => {
    const { says } = program((command) => command === "take_document_notices" ? [] : null);
    followProgramNotices(Promise.resolve());
    await settled();
    // Gives what is told if the program posts these notices while an action runs, and the action then ends so.
    async function told(posted: [string, string][], end: () => unknown) {
        notices.value = [];
        await attempt("Action failed.", () => {
            says(...posted.map((payload) => ({ event: "tolmo://notice-message", payload })));
            return settled().then(end);
        });
        await settled();
        return notices.value.map(({ text, reason }) => [text, reason]);
    }
    const refuse = (kind: "fileRead" | "coreRejected", message: string) => () => accept({ status: "invalid", kind, message });
    const reject = (detail: string, code?: string) => () => { throw new CallFailure({ detail, code }); };

    const place = "did not find expected ',' or ']' at line 2 column 5";
    const unreadable = `failed to read current profile "Lpv7Gf1": YAML syntax error: ${place}`;
    const syntax: [string, string] = ["config_validate::yaml_syntax_error", `YAML syntax error in /home/me/profiles/Lpv7Gf1.yaml: ${place}`];
    const refused = 'time="1" level=error msg="proxy 0: no port"\nconfiguration file /home/me/check.yaml test failed\n';
    const pairs: [[string, string][], () => unknown, reason: string][] = [
        [[syntax, ["config_validate::yaml_read_error", `failed to switch to profile "Lpv7Gf1": ${unreadable}`]], refuse("fileRead", unreadable), `YAML syntax error: ${place}`],
        [[syntax], reject(unreadable, "BRASK_CONFIG_UPDATE_FAILED"), `YAML syntax error: ${place}`],
        [[["config_validate::error", `failed to switch to profile "Lpv7Gf1": ${refused}`]], refuse("coreRejected", refused), "proxy 0: no port"],
        [[["config_validate::error", "Configuration validation is already running"]], () => accept({ status: "busy" }), t("busy")],
        [[["update_failed_even_with_brask", "Work - failed to fetch remote profile"]], reject("failed to fetch remote profile"), "failed to fetch remote profile"],
        [[["config_core::change_error", "no such core"]], reject("no such core", "CORE_CHANGE_FAILED"), "no such core"],
    ];
    for (const [posted, fail, reason] of pairs) assert.deepEqual(await told(posted, fail), [["Action failed.", reason]]);

    const notice = [t("profile_refused"), "proxy 0: no port"];
    assert.deepEqual(await told([["config_validate::error", refused]], reject("no such folder")), [["Action failed.", "no such folder"], notice]);
    assert.deepEqual(await told([["config_validate::error", refused]], () => undefined), [notice]);
});
