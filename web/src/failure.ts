// What the user is told of a failure: why it happened, and what to do about it.
import { CallFailure } from "./bridge.ts";
import { dataFolder } from "./facts.ts";
import type { CommandFailure, Fault, FaultKind, ValidationOutcome } from "./program.ts";
import { go, type Route, routes } from "./route.ts";
import { t, type TextName } from "./texts.ts";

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
        case "invalid": throw new CallFailure({ detail: answer.message, fault: { kind: answer.kind, ...answer.fault } });
        case "skipped": throw new Error(t(`skipped_${answer.reason}`));
        case "busy": throw new Error(t("busy"));
    }
}

export const hasFailed = (call: Promise<unknown>): Promise<boolean> =>
    call.then((answer) => accept(Object(answer))).then(() => false, () => true);

export const faultOf = (failure: unknown): Fault | undefined => failure instanceof CallFailure ? failure.fault : undefined;

interface Row {
    reason?: TextName; // takes the report's place, which becomes a detail
    advice?: TextName | ""; // without one, that of the failure's code counts; empty if the reason says it all
    page?: Route | null; // where a notice leads: there the advice can be followed. Nowhere if nothing in the window helps
    isInText?: true; // the configuration must be corrected; trying again doesn't help
}

// What the user is told of each kind of fault, and of each code that has an advice. A new kind needs its row here.
const rows = {
    fileMissing: { advice: "advice_invalid_filemissing", isInText: true },
    fileRead: { isInText: true },
    yamlSyntax: { advice: "advice_invalid_yamlsyntax", isInText: true },
    yamlMapping: { reason: "reason_no_configuration", isInText: true },
    scriptSyntax: { advice: "advice_invalid_scriptsyntax", isInText: true },
    scriptMissingMain: { advice: "advice_invalid_scriptmissingmain", isInText: true },
    coreRejected: { advice: "advice_invalid_corerejected", isInText: true },
    processTerminated: { reason: "reason_check_ended", advice: "advice_check_ended", page: null },
    timeout: { reason: "reason_check_goes_on", advice: "advice_server_fault" },

    rejectedWithoutReason: { reason: "profile_refused", advice: "advice_core_restart_failed" },
    checkTimeExceeded: { reason: "reason_check_too_long", advice: "advice_check_too_long" },
    coreTooOld: { advice: "advice_core_too_old" },
    geoDataMissing: { advice: "advice_geo_data" },
    coreEnded: {},
    coreReplacementFails: { reason: "reason_new_core_fails", advice: "advice_server_fault" },
    coreSilent: { reason: "reason_core_silent", advice: "advice_core_silent", page: "/settings" },
    nodeSilent: { reason: "reason_node_dead", advice: "advice_node_dead", page: "/proxies" },

    serviceSilent: { reason: "reason_service_silent", advice: "advice_service_silent", page: "/settings" },
    serviceStopped: { reason: "reason_service_stopped", advice: "advice_service_stopped" },
    serviceNotAutoStarted: { reason: "reason_service_stopped", advice: "advice_service_stopped" },
    serviceBusy: { reason: "reason_service_busy", advice: "advice_server_fault" },
    coreNotApproved: {},

    serverUnreachable: { reason: "reason_unreachable", advice: "advice_profile_import_failed" },
    certificateUntrusted: { reason: "reason_certificate", advice: "advice_certificate" },
    accessRefused: { reason: "reason_access_refused", advice: "advice_access_refused" },
    addressUnknown: { reason: "reason_no_such_address" },
    serverFault: { reason: "reason_server_fault", advice: "advice_server_fault" },
    serverFull: { reason: "reason_server_full", advice: "" },
    fileTooLarge: { reason: "reason_file_too_large", advice: "" },
    connectionLost: { reason: "reason_connection_lost", advice: "advice_server_fault" },
    noWebDavFolder: { reason: "reason_no_webdav_folder", advice: "" },
    addressMoved: { reason: "reason_address_moved", advice: "" },
    loginKindUnknown: { reason: "reason_login_kind", advice: "" },
    updateRefused: { reason: "reason_update_refused", advice: "advice_server_fault" },
    backupDamaged: { reason: "reason_backup_damaged", advice: "" },
    subscriptionRefused: { reason: "reason_subscription_refused", advice: "advice_subscription_refused" },
    webPage: { reason: "reason_no_configuration", advice: "advice_profile_is_web_page" },
    linkList: { reason: "reason_no_configuration", advice: "advice_profile_is_link_list" },
    brokenYaml: { reason: "reason_yaml_error", advice: "advice_no_configuration" },
    noConfiguration: { reason: "reason_no_configuration", advice: "advice_no_configuration", isInText: true },
    profileNotApplied: { isInText: true },
    nodesUnused: { reason: "reason_nodes_unused", advice: "advice_server_fault" },
    nodesGone: { reason: "reason_nodes_gone", advice: "" },

    changeUnderWay: { reason: "busy", advice: "" },
    diskFull: { reason: "reason_disk_full", advice: "advice_disk_full", page: null },
    folderNotWritable: { reason: "reason_not_writable", advice: "advice_not_writable", page: null },
    rightsNotGranted: { reason: "reason_no_rights" },
    pkexecMissing: { reason: "reason_no_pkexec", advice: "advice_no_pkexec" },
    proxyNotWritten: { advice: "advice_sysproxy_system_call_failed" },

    coreMissing: { reason: "reason_core_missing", advice: "" },
    coreNotDownloaded: { reason: "reason_core_download", advice: "advice_core_by_hand", page: "/settings" },

    PROFILE_IMPORT_FAILED: { advice: "advice_profile_import_failed" },
    CORE_RESTART_FAILED: { advice: "advice_core_restart_failed" },
    CORE_UPGRADE_FAILED: { advice: "advice_core_upgrade_failed" },
    SYSPROXY_PRIVILEGE_REQUIRED: { advice: "advice_sysproxy_privilege_required" },
    SYSPROXY_DIRECT_FALLBACK: { advice: "advice_sysproxy_direct_fallback" },
    SYSPROXY_SIDECAR_WHILE_SERVICE_READY: { advice: "advice_sysproxy_sidecar_while_service_ready" },
    SYSPROXY_GUARD_STOPPED: { advice: "advice_sysproxy_guard_stopped" },
    SYSPROXY_CORE_NOT_READY: { advice: "advice_sysproxy_core_not_ready" },
    SYSPROXY_SYSTEM_CALL_FAILED: { advice: "advice_sysproxy_system_call_failed" },
} satisfies Record<FaultKind, Row> & Record<string, Row>;

const rowOf = (name = ""): Row => Object.hasOwn(rows, name) ? rows[name as keyof typeof rows] : {};

// Whether no core is there, or the first one couldn't be downloaded.
export const lacksCore = (failure: unknown) => faultOf(failure)?.values?.coreFolder !== undefined;

export const isInText = (fault?: Fault) => rowOf(fault?.kind).isInText === true;

const oldestCore = "1.19.31"; // that knows the TUN stack which the program sets

// The program names the `fault` beside each text that it reports.
export function explain(failure: unknown, fault = faultOf(failure)): Explanation {
    const { said, exitCode } = fault?.values ?? {};
    const report = (failure instanceof Error ? failure.message : String(failure)).trim();
    const whole = said && report.endsWith(said) ? said : report; // what stands before it tells the user nothing
    const folder = dataFolder.value.answer ?? "";
    const names = { newProfile: t("new_profile"), details: t("details") };
    const values: Record<string, string> = { version: oldestCore, folder, geoFolder: `${folder}/geo-data/shared`, ...names, ...fault?.values };
    const row = rowOf(values.package ? "coreNotDownloaded" : values.coreFolder ? "coreMissing" : fault?.kind);
    const advice = row.advice ?? rowOf(failure instanceof CallFailure ? failure.code : "").advice;
    const reason = row.reason
        ? t(row.reason, values)
        : [exitCode && t("exit_code", { code: exitCode }), said || (exitCode ? "" : whole)].filter(Boolean).join("\n");
    return {
        reason,
        whole: reason.endsWith(whole) ? undefined : whole,
        advice: advice && t(advice, values),
        ...row.page !== undefined && { remedy: row.page ? { label: t(routes[row.page]), run: () => go(row.page!) } : undefined },
    };
}

// For a text in which the page itself finds an error.
export class BrokenText extends Error {
    constructor(message: string, readonly line: number) {
        super(message);
    }
}

// Where the text that was to be saved is broken, counted from 1. If another one is to blame, the fault names that item.
export function lineOf(failure: unknown): number | undefined {
    if (failure instanceof BrokenText) return failure.line;
    const { item, line } = faultOf(failure)?.values ?? {};
    return item ? undefined : Number(line) || undefined;
}
