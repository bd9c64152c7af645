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
import type { CallFailure } from "./bridge.ts";
import { dismiss, type Notice, notices, type Remedy, tellFailure } from "./notices.ts";

// Before the program answers a call with a failure, it posts a notice of some failures too. Such a notice waits until the
// running actions have ended, two seconds at most. A failure takes its place, a success shows it.
interface NoticeOfCall {
    show(): Notice;
    shown?: Notice;
    failure?: CallFailure; // if it says more than the call's answer
}
const waiting = new Set<NoticeOfCall>();
let running = 0;
const noticeDelay = 60; // events come in batches, so a notice may arrive just after the answer
const longestWait = 2000; // an action may last, or ask the user something

const show = (notice: NoticeOfCall) => void (notice.shown ??= notice.show());

export function showUnlessCallFails(notice: NoticeOfCall) {
    if (running === 0) return show(notice);
    waiting.add(notice);
    setTimeout(() => waiting.has(notice) && show(notice), longestWait);
}

// Gives the notices that have waited, which no longer do.
function endWaiting(): NoticeOfCall[] {
    const ended = [...waiting];
    waiting.clear();
    return ended;
}

// Resolves with the failure of `work`, if it has one.
async function perform(work: () => unknown): Promise<unknown> {
    running++;
    try {
        await work();
        return undefined;
    } catch (failure) {
        await new Promise((later) => setTimeout(later, noticeDelay));
        const replaced = endWaiting();
        for (const { shown } of replaced) if (shown) dismiss(shown);
        return replaced.find((notice) => notice.failure)?.failure ?? failure;
    } finally {
        if (--running === 0) endWaiting().forEach(show);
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
