// What the user is told of a failure: why it happened, and what to do about it.
import { call, CallFailure } from "./bridge.ts";
import { live } from "./live.ts";
import type { ValidationOutcome } from "./program.ts";
import { isTextName, t } from "./texts.ts";

export interface Explanation {
    reason: string;
    whole?: string; // all that was reported, if that is more than `reason`
    advice?: string;
}

// Throws unless the change has been taken over.
export function accept(outcome: ValidationOutcome) {
    switch (outcome.status) {
        case "valid": return;
        case "invalid": throw new CallFailure({ detail: outcome.message, code: `invalid_${outcome.kind}` });
        case "skipped": throw new Error(t(`skipped_${outcome.reason}`));
        case "busy": throw new Error(t("busy"));
    }
}

// The core prints its progress first, and errors that it can live with. The last one counts, or why it crashed.
const errorLine = /level=(?:error|fatal) msg=(?:"((?:[^"\\]|\\.)*)"|(.*))|^panic: (.*)/gm;

// How the program begins some failures: with another system's name, or in Chinese whatever the language. The cause follows.
const opening = /a Windows system call failed while writing the system proxy: |导入订阅失败: |Failed Response, /;

// Where the core looks for its data. Asked for at the page's start, since a notice needs it at once.
export const dataFolder = live(() => call("get_app_dir"));

// Advice for what the core alone says.
function adviceFor(reason: string): string | undefined {
    if (reason.includes("invalid tun stack")) return t("advice_core_too_old", { version: "1.19.31" });
    const [, name, address] = /can't download ([\w.]+): \w+ "([^"]+)"/.exec(reason) ?? [];
    if (!name || !address) return undefined;
    return t("advice_geo_data", { file: name === "MMDB" ? "geoip.metadb" : name, address, folder: dataFolder.value.answer ?? "" });
}

export function explain(failure: unknown): Explanation {
    const whole = (failure instanceof Error ? failure.message : String(failure)).replace(opening, "").trim();
    const [, quoted, bare, crash] = [...whole.matchAll(errorLine)].at(-1) ?? [];
    const reason = quoted?.replace(/\\(["\\])/g, "$1") ?? bare ?? crash ?? whole;
    const advice = `advice_${failure instanceof CallFailure ? failure.code?.toLowerCase() : ""}`;
    return { reason, whole: reason === whole ? undefined : whole, advice: adviceFor(reason) ?? (isTextName(advice) ? t(advice) : undefined) };
}

// The line of a document that a message names, counted from 1.
export function lineOf(message: string): number | undefined {
    const [, inWords, inPlace] = /\bline:? (\d+)|\((\d+):\d+\)/i.exec(message) ?? [];
    return Number(inWords ?? inPlace) || undefined;
}
