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
import type { Remedy } from "./failure.ts";
import { dismiss, notices, tellFailure } from "./notices.ts";

// Resolves with the failure of `work`, if it has one.
const perform = (work: () => unknown): Promise<unknown> =>
    (async () => void await work())().catch((failure: unknown) => failure);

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
