import assert from "node:assert/strict";
import { test } from "node:test";
import { attempt } from "../action.ts";
import { call, type Message } from "../bridge.ts";
import { accept } from "../failure.ts";
import { notices } from "../notices.ts";
import type { Fault } from "../program.ts";
import { program, settled } from "../test_program.ts";
import { t } from "../texts.ts";
import { followProgramNotices } from "./program_notices.ts";

const posted = (status: string, reason: string, call?: number, fault?: Fault): Message => ({ event: "tolmo://notice-message", payload: [status, reason, fault], call });
const told = async () => (await settled(), notices.value.map(({ text, reason }) => [text, reason]));

test("a kept notice shows when the page opens, and a foreign data folder also without a command that mends it", async () => {
    const waiting = new Set(["take_service_repair_notice"]);
    const { says } = program((command) => command === "take_document_notices" ? [] : waiting.delete(command) || null);
    followProgramNotices(Promise.resolve());
    assert.deepEqual(await told(), [[t("service_needs_repair"), ""]]);

    notices.value = [];
    says(posted("service_core::repair_required", ""), posted("service_core::app_data_not_owned", ""));
    assert.deepEqual(await told(), [[t("data_folder_not_owned"), ""]]);
});

test("why the profile in use is not used stands in its banner alone, in whatever words the notice says it", async () => {
    const items = ["a", "b"].map((uid) => ({ uid, type: "local", name: uid, file: `${uid}.yaml` }));
    const answers: Record<string, unknown> = {
        take_document_notices: [],
        get_profiles: { current: "a", items },
        get_runtime_state: { profileProblem: { reason: "at line 2", kind: "refused", fault: { values: { item: "a" } } } },
    };
    const { says } = program((command) => answers[command] ?? null);
    notices.value = [];
    followProgramNotices(Promise.resolve());
    says(
        posted("config_validate::boot_error", ""),
        posted("config_validate::yaml_syntax_error", "YAML syntax error in a.yaml: at line 2", undefined, { values: { item: "a" } }),
        posted("config_validate::error", "a group of b has no nodes", undefined, { values: { item: "b" } }),
    );
    assert.deepEqual(await told(), [[t("profile_refused"), "a group of b has no nodes"]]);
});

test("a profile with an error is told once, though the program calls its file unreadable too", async () => {
    const { says } = program((command) => command === "take_document_notices" ? [] : null);
    notices.value = [];
    followProgramNotices(Promise.resolve());
    const fault: Fault = { kind: "yamlSyntax", values: { item: "b", line: "2", said: "at line 2" } };
    says(
        posted("config_validate::yaml_syntax_error", "YAML syntax error in /profiles/b.yaml: at line 2", undefined, fault),
        posted("config_validate::yaml_read_error", "failed to read current profile \"b\": YAML syntax error: at line 2", undefined, fault),
    );
    assert.deepEqual(await told(), [[t("profile_has_error"), "at line 2"]]);
});

test("a desktop that holds up the program's end is told with the way out", async () => {
    const { says } = program(() => null);
    followProgramNotices(Promise.resolve());
    notices.value = [];
    const refusal = "a Windows system call failed while writing the system proxy: gsettings failed";
    says(posted("app_quit::core_stop_failed", refusal, undefined, { kind: "proxyNotWritten" }), posted("app_restart::core_stop_failed", "the service hangs"));
    await settled();
    assert.deepEqual(notices.value.map(({ advice }) => advice), [t("advice_sysproxy_system_call_failed"), undefined]);
});

test("a failure that the program posts and answers a call with is told once, by the action", async () => {
    const cases: [command: string, status: string, answer: () => unknown][] = [
        ["restart_core", "config_validate::yaml_syntax_error", () => Promise.reject({ detail: "refused" })],
        ["enhance_profiles", "config_validate::error", () => ({ status: "invalid", kind: "coreRejected", message: "refused" })],
        ["change_brask_core", "config_core::change_error", () => ({ detail: "refused" })],
    ];
    followProgramNotices(Promise.resolve());
    for (const [command, status, answer] of cases) {
        const { says } = program(async (asked, _, id) => {
            if (asked !== command) return null;
            await settled();
            says(posted(status, "in other words", id), posted("config_validate::error", "of the tray"), posted("mixed_port::fallback_error", "", id));
            return answer();
        });
        notices.value = [];
        await attempt("Action failed.", async () => accept(await call(command as "enhance_profiles")));
        assert.deepEqual((await told()).sort(), [["Action failed.", "refused"], [t("profile_refused"), "of the tray"], [t("no_free_port"), ""]], command);
    }
});

test("a notice shows once its call has succeeded, and at once if an earlier page made that call", async () => {
    let succeed = () => {};
    const { says } = program(async (command, _, id) => {
        if (command !== "restart_core") return null;
        await settled();
        says(posted("config_validate::error", "refused", id), posted("config_validate::yaml_syntax_error", "at line 2", id + 1000));
        return new Promise<void>((resolve) => succeed = resolve);
    });
    notices.value = [];
    const restarting = call("restart_core");
    assert.deepEqual((await settled(), await told()), [[t("profile_has_error"), "at line 2"]]);
    succeed();
    await restarting;
    assert.deepEqual(await told(), [[t("profile_has_error"), "at line 2"], [t("profile_refused"), "refused"]]);
});
