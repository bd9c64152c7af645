// A signal with what the program answers, kept up to date while it is read:
//
//     const profiles = live(() => call("get_profiles"), "tolmo://refresh-profiles");
//     …
//     profiles.value.answer?.items
//
// It asks when the first reader comes, again whenever one of the events arrives, and on `refresh()`.
// After a failure the last good answer stays beside it, and it asks again every two seconds.
// While the window is hidden only `refresh()` asks; the rest is made up for when the window is back.
import { type ReadonlySignal, signal } from "@preact/signals";
import { listen } from "./bridge.ts";
import type { Events } from "./program.ts";
import { visible } from "./visibility.ts";

export interface Live<T> {
    answer?: T;
    failure?: Error;
}

export interface LiveSignal<T> extends ReadonlySignal<Live<T>> {
    // Resolves once the signal holds an answer, or a failure, that is newer than this call.
    refresh(): Promise<void>;
}

export function live<T>(ask: () => Promise<T>, ...events: (keyof Events)[]): LiveSignal<T> {
    let asking: Promise<void> | undefined;
    let outdated = false;
    let watched = false;
    let retry: ReturnType<typeof setTimeout> | undefined;
    let forget: (() => void)[] = [];

    // One question at a time, however many events arrive meanwhile.
    function refresh(): Promise<void> {
        outdated = true;
        return asking ??= askUntilFresh();
    }

    async function askUntilFresh() {
        clearTimeout(retry);
        await null; // out of the render or effect that has begun to read
        while (outdated) {
            outdated = false;
            try {
                state.value = { answer: await ask() };
            } catch (failure) {
                state.value = { answer: state.peek().answer, failure: failure as Error };
            }
        }
        asking = undefined;
        if (watched && state.peek().failure) retry = setTimeout(invalidate, 2000);
    }

    function invalidate() {
        outdated = true;
        if (visible.peek()) void refresh();
    }

    const state = signal<Live<T>>({}, {
        watched() {
            watched = true;
            invalidate();
            forget = [
                ...events.map((event) => listen(event, invalidate)),
                visible.subscribe(() => outdated && invalidate()),
            ];
        },
        unwatched() {
            watched = false;
            clearTimeout(retry);
            for (const end of forget) end();
        },
    });
    return Object.assign(state, { refresh });
}
