// A signal with what the program answers, kept up to date while somebody looks at it:
//
//     const profiles = live(() => call("get_profiles"), "tolmo://refresh-profiles");
//     …
//     profiles.value.answer?.items
//
// It is asked when the first onlooker comes and again whenever one of the events arrives. After a
// failure the last good answer stays beside it.
import { type ReadonlySignal, signal } from "@preact/signals";
import { type CallFailure, listen } from "./bridge.ts";
import type { Events } from "./program.ts";

export interface Live<T> {
    answer?: T;
    failure?: CallFailure;
}

export function live<T>(ask: () => Promise<T>, ...events: (keyof Events)[]): ReadonlySignal<Live<T>> {
    let asking = false;
    let outdated = false;
    let forget: (() => void)[] = [];

    // One question at a time, however many events arrive meanwhile; the last answer is never older
    // than the last event.
    async function refresh() {
        outdated = true;
        if (asking) return;
        asking = true;
        while (outdated) {
            outdated = false;
            try {
                state.value = { answer: await ask() };
            } catch (failure) {
                state.value = { answer: state.peek().answer, failure: failure as CallFailure };
            }
        }
        asking = false;
    }

    const state = signal<Live<T>>({}, {
        watched() {
            forget = events.map((event) => listen(event, refresh));
            void refresh();
        },
        unwatched() {
            for (const end of forget) end();
        },
    });
    return state;
}
