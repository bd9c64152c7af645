// What the user is told of a failure: why it happened, and what to do about it.
import { CallFailure } from "./bridge.ts";
import { dataFolder } from "./facts.ts";
import type { CommandFailure, ValidationOutcome } from "./program.ts";
import { go, type Route, routes } from "./route.ts";
import { isTextName, t, type TextName } from "./texts.ts";

// A button beside a failure.
export interface Remedy {
    label: string;
    run(): unknown;
}

export interface Explanation {
    reason: string;
    whole?: string; // all that was reported, if that is more than `reason`
    advice?: string;
    remedy?: Remedy; // for a notice, in place of its usual one
}

// Throws the failure that some calls are answered with instead of being rejected.
export function accept(answer: ValidationOutcome | CommandFailure | null) {
    if (answer && "detail" in answer) throw new CallFailure(answer);
    switch (answer?.status) {
        case "invalid": throw new CallFailure({ detail: answer.message, code: `invalid_${answer.kind}` });
        case "skipped": throw new Error(t(`skipped_${answer.reason}`));
        case "busy": throw new Error(t("busy"));
    }
}

export const hasFailed = (call: Promise<unknown>): Promise<boolean> =>
    call.then((answer) => accept(Object(answer))).then(() => false, () => true);

// The core prints its progress first, and errors that it can live with. The last one counts, or why it crashed.
const errorLine = /level=(?:error|fatal) msg=(?:"((?:[^"\\]|\\.)*)"|(.*))|^panic: (.*)/gm;

// What says nothing to the user before the cause: another system's name, Chinese whatever the language, a profile's
// identifier.
const opening = /a Windows system call failed while writing the system proxy: |导入订阅失败: |Failed Response, |^(?:failed to (?:switch to|read current) profile "\w*": )+/;

// Reports that mean little to most users, by a part of the code or text. These sentences take their place, and the
// report itself becomes a detail. Without an advice here, that of the failure's code counts. A notice leads to the page
// where the advice can be followed, or nowhere (null) if nothing in the window helps.
const plainWords: [part: RegExp, reason: TextName, advice?: TextName, page?: Route | null][] = [
    [/rights were not granted/, "reason_no_rights"],
    [/No space left on device|Disk quota exceeded/, "reason_disk_full", "advice_disk_full", null],
    [/Read-only file system|temporary file .*Permission denied/, "reason_not_writable", "advice_not_writable", null],
    [/companion service does not answer/, "reason_service_silent", "advice_service_silent", "/settings"],
    [/the chosen node doesn't answer/, "reason_node_dead", "advice_node_dead", "/proxies"],
    [/^(?:BRASK_MODE_UPDATE_FAILED)?: the operation timed out$/, "reason_core_silent", "advice_core_silent", "/settings"], // of a request to the core
    [/the update was refused/, "reason_update_refused", "advice_server_fault"],
    [/TLS verifier failed|SSL certificate problem/, "reason_certificate", "advice_certificate"],
    [/this is a web page/, "reason_no_configuration", "advice_profile_is_web_page"],
    [/this is a list of/, "reason_no_configuration", "advice_profile_is_link_list"],
    [/data is invalid yaml: (?!control characters).* at line \d/, "reason_yaml_error", "advice_profile_is_link_list"],
    [/data is invalid yaml|document is not a mapping|into config\.RawConfig|does not contain `proxies`/, "reason_no_configuration", "advice_profile_is_link_list"],
    [/failed to transform to yaml mapping/, "reason_no_configuration"],
    [/status 40[13]\b/, "reason_access_refused", "advice_access_refused"],
    [/status 4(?:04|10)\b/, "reason_no_such_address"],
    [/status (?:429|5\d\d)\b/, "reason_server_fault", "advice_server_fault"],
    [/connect to IPC server|无法连接到Nimbro Service|requires a stopped service|service still runs/, "reason_service_silent", "advice_service_silent"],
    [/resolve host|Failed to connect to|timed out after|deadline has elapsed/, "reason_unreachable", "advice_profile_import_failed"],
    [/failed to start "pkexec"/, "reason_no_pkexec", "advice_no_pkexec"],
    [/^invalid_processTerminated|验证进程/, "reason_check_ended", "advice_check_ended", null],
    [/^invalid_coreRejected: $/, "profile_refused", "advice_core_restart_failed"], // in no readable words
    [/^CORE_UPGRADE_FAILED: core replaced but failed to restart/, "reason_new_core_fails", "advice_server_fault"],
    [/active or recovering core session/, "reason_service_busy", "advice_server_fault"],
    [/the Windows service is (?:stopped|not running)|service control IPC unavailable/, "reason_service_stopped", "advice_service_stopped"],
];

// Advice that follows from the reason alone.
function adviceFor(reason: string): string | undefined {
    if (reason.startsWith("YAML syntax error")) return t("advice_invalid_yamlsyntax");
    if (reason.includes("invalid tun stack")) return t("advice_core_too_old", { version: "1.19.31" });
    const [, name, address] = /can't download ([\w.]+): \w+ "([^"]+)"/.exec(reason) ?? [];
    if (!name || !address) return undefined;
    const file = { MMDB: "geoip.metadb", ASN: "ASN.mmdb" }[name] ?? name;
    return t("advice_geo_data", { file, address, folder: dataFolder.value.answer ?? "" });
}

// What the core has printed between quotes.
export const unescaped = (quoted: string) => quoted.replace(/\\(["\\n])/g, (_, character: string) => character === "n" ? "\n" : character);

// Why the core says that it failed, of all that it printed.
function lastErrorIn(output: string): string | undefined {
    const [, quoted, bare, crash] = [...output.matchAll(errorLine)].at(-1) ?? [];
    return quoted === undefined ? bare ?? crash : unescaped(quoted);
}

// How a core has ended by itself. The code of a signal is the one that a shell gives.
function exitIn(output: string): string | undefined {
    const [, how, number] = /^Process terminated (with code|by signal): (\d+)$/m.exec(output) ?? [];
    return how && t("exit_code", { code: String(Number(number) + (how === "by signal" ? 128 : 0)) });
}

export function explain(failure: unknown): Explanation {
    const whole = (failure instanceof Error ? failure.message : String(failure)).replace(opening, "").trim();
    const wasKilled = /^Process terminated by signal/m.test(whole); // for no reason that it could have printed
    const line = wasKilled ? undefined : lastErrorIn(whole);
    const exit = exitIn(whole);
    const said = line ?? (exit ? "" : whole);
    const code = failure instanceof CallFailure && failure.code || "";
    const [, plain, todo = `advice_${code.toLowerCase()}`, page] = plainWords.find(([part]) => part.test(`${code}: ${said}`)) ?? [];
    const reason = plain ? t(plain, { line: lineOf(said) ?? "" }) : [exit, said].filter(Boolean).join("\n");
    return {
        reason,
        whole: reason === whole ? undefined : whole,
        advice: adviceFor(reason) ?? (isTextName(todo) ? t(todo) : undefined),
        ...page !== undefined && { remedy: page ? { label: t(routes[page]), run: () => go(page) } : undefined },
    };
}

// The line of a document that a message names, counted from 1.
export function lineOf(message: string): number | undefined {
    const [, inWords, inPlace] = /\bline:? (\d+)|\((\d+):\d+\)/i.exec(message) ?? [];
    return Number(inWords ?? inPlace) || undefined;
}
