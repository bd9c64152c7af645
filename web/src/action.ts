// The one way to do what the user has asked for:
//
//     await attempt(t("restart_failed"), () => call("restart_core"));    // a failure becomes a notice
//
//     const saving = useAction(t("save_failed"));                        // a failure stays with the caller
//     <button aria-busy={saving.busy} onClick={() => saving.run(save)}>
//
// `Button` and `Dialog` do this for their callbacks.
import { useSignal } from "@preact/signals";
import { useEffect, useRef } from "preact/hooks";
import { CallFailure } from "./bridge.ts";
import { dismiss, type Notice, notices, type Remedy, tellFailure } from "./notices.ts";

// The program reports some failures twice: to the call, and in a notice of its own. Such notices wait a
// little for the running actions, and are dropped, or taken back, if one of those fails for the same reason.
interface Echo {
    kind: string;
    text: string;
    show(): Notice;
    shown?: Notice;
}
let echoes: Echo[] = [];
let running = 0;
const echoDelay = 60; // events come in batches, so one may arrive just after the call's answer
const longestWait = 2000; // an action may last, or ask the user something

export function unlessReportedByCall(echo: Echo) {
    if (running === 0) return void echo.show();
    echoes.push(echo);
    setTimeout(() => echoes.includes(echo) && show(echo), longestWait);
}

const show = (echo: Echo) => void (echo.shown ??= echo.show());

function withoutEchoes(failure: unknown): unknown {
    const { message } = failure as Error;
    // Of a profile that can't be read, the call says only that; the notice names the line.
    const place = echoes.find(({ kind }) => kind === "config_validate::yaml_syntax_error");
    const repeats = ({ text }: Echo) => text !== "" && (text.includes(message) || message.includes(text));
    const repeated = echoes.filter((echo) => echo === place || repeats(echo));
    for (const { shown } of repeated) if (shown) dismiss(shown);
    echoes = echoes.filter((echo) => !repeated.includes(echo));
    return place ? new CallFailure({ detail: place.text, code: "invalid_yamlSyntax" }) : failure;
}

// Resolves with the failure of `work`, if it has one.
async function perform(work: () => unknown): Promise<unknown> {
    running++;
    try {
        await work();
        return undefined;
    } catch (failure) {
        await new Promise((later) => setTimeout(later, echoDelay));
        return withoutEchoes(failure);
    } finally {
        if (--running === 0) echoes.splice(0).forEach(show);
    }
}

// Resolves with whether it has worked. A success takes the notice of an earlier failure away.
export async function attempt(failureText: string, work: () => unknown, remedy?: Remedy): Promise<boolean> {
    const earlier = notices.peek().find(({ text }) => text === failureText);
    const failure = await perform(work);
    if (failure) tellFailure(failureText, failure, remedy);
    else if (earlier) dismiss(earlier);
    return !failure;
}

export interface Action {
    readonly busy: boolean;
    readonly failure: unknown;
    // Resolves with whether it has worked. Does nothing while an earlier run lasts.
    run(work: () => unknown): Promise<boolean>;
}

// If the component has gone when the work fails, `failureText` becomes a notice.
export function useAction(failureText: string): Action {
    const gone = useRef(false);
    useEffect(() => () => void (gone.current = true), []);
    const state = useSignal<{ busy?: true; failure?: unknown }>({});
    return {
        get busy() { return state.value.busy ?? false; },
        get failure() { return state.value.failure; },
        async run(work) {
            if (state.peek().busy) return false;
            state.value = { busy: true };
            const failure = await perform(work);
            state.value = { failure };
            if (failure && gone.current) tellFailure(failureText, failure);
            return !failure;
        },
    };
}
