// A signal with what the program answers, kept up to date while somebody looks at it:
//
//     const profiles = live(() => call("get_profiles"), "tolmo://refresh-profiles");
//     …
//     profiles.value.answer?.items
//
// It is asked when the first onlooker comes, again whenever one of the events arrives, and on `refresh()`.
// After a failure the last good answer stays beside it, and the question is put again every two seconds.
import { type ReadonlySignal, signal } from "@preact/signals";
import { type CallFailure, listen } from "./bridge.ts";
import type { Events } from "./program.ts";

export interface Live<T> {
    answer?: T;
    failure?: CallFailure;
}

export interface LiveSignal<T> extends ReadonlySignal<Live<T>> {
    refresh(): Promise<void>;
}

export function live<T>(ask: () => Promise<T>, ...events: (keyof Events)[]): LiveSignal<T> {
    let asking = false;
    let outdated = false;
    let watched = false;
    let again: ReturnType<typeof setTimeout> | undefined;
    let forget: (() => void)[] = [];

    // One question at a time, however many events arrive meanwhile; the last answer is never older
    // than the last event.
    async function refresh() {
        outdated = true;
        if (asking) return;
        asking = true;
        clearTimeout(again);
        while (outdated) {
            outdated = false;
            try {
                state.value = { answer: await ask() };
            } catch (failure) {
                state.value = { answer: state.peek().answer, failure: failure as CallFailure };
            }
        }
        asking = false;
        if (watched && state.peek().failure) again = setTimeout(refresh, 2000);
    }

    const state = signal<Live<T>>({}, {
        watched() {
            watched = true;
            forget = events.map((event) => listen(event, refresh));
            void refresh();
        },
        unwatched() {
            watched = false;
            clearTimeout(again);
            for (const end of forget) end();
        },
    });
    return Object.assign(state, { refresh });
}
