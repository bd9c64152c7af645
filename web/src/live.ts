// A signal with what the program answers, kept up to date while it is read:
//
//     const profiles = live(() => call("get_profiles"), "tolmo://refresh-profiles");
//     …
//     profiles.value.answer?.items
//
// It asks when the first reader comes, again whenever one of the events arrives, and on `refresh()`.
// After a failure the last good answer stays beside it, and it asks again every two seconds.
// While the window is hidden only `refresh()` asks; the rest is made up for when the window is back.
//
// What changes without an event is `polled`, so that it is never older than ten seconds. For an answer of megabytes there is
// `liveList`, which first asks whether it has changed.
import { type ReadonlySignal, signal } from "@preact/signals";
import { listen } from "./bridge.ts";
import type { Events } from "./program.ts";
import { visible } from "./visibility.ts";

export interface Live<T> {
    answer?: T;
    failure?: Error;
    asOf?: number; // beside a failure: when the answer, which stays, was last known to be true
    of?: string | null; // what the answer belongs to, if it has a version
}

export interface LiveSignal<T> extends ReadonlySignal<Live<T>> {
    // Resolves once the signal holds an answer, or a failure, that is newer than this call.
    refresh(): Promise<void>;
    // Refreshes a list that has changed although its version hasn't.
    reload(): Promise<void>;
}

export interface Version {
    of: string | null; // the profile: another one's list doesn't stay while this one's is awaited
    revision: string;
}

export interface List<T> {
    version(): Promise<Version>;
    owner(): Promise<Version["of"]>; // the same as `of` in the version, for less work
    ask(): Promise<T>;
    checkEvery?: number; // asks for its version beside the events too; in milliseconds
    renewAfter?: number; // asks for the list in any case
}

export const live = <T>(ask: () => Promise<T>, ...events: (keyof Events)[]) => keep({ ask }, events);
export const polled = <T>(ask: () => Promise<T>, ...events: (keyof Events)[]) => keep({ ask, checkEvery: 9500 }, events);
export const liveList = <T>(list: List<T>, ...events: (keyof Events)[]) => keep(list, events);

function keep<T>({ version, owner, ask, checkEvery, renewAfter = Infinity }: Partial<List<T>> & Pick<List<T>, "ask">, events: (keyof Events)[]): LiveSignal<T> {
    let asking: Promise<void> | undefined;
    let outdated = false;
    let watched = false;
    let next: ReturnType<typeof setTimeout> | undefined;
    let forget: (() => void)[] = [];
    let known: Version | undefined;
    let askedAt = 0;
    let trueAt = 0;

    // One question at a time, however many events arrive meanwhile.
    function refresh(): Promise<void> {
        outdated = true;
        return asking ??= askUntilFresh();
    }

    function reload(): Promise<void> {
        known = undefined;
        return refresh();
    }

    async function askUntilFresh() {
        clearTimeout(next);
        await null; // out of the render or effect that has begun to read
        while (outdated) {
            outdated = false;
            try {
                await askOnce();
            } catch (failure) {
                const { answer, of } = state.peek();
                state.value = { answer, of, failure: failure as Error, asOf: trueAt };
            }
        }
        asking = undefined;
        if (!watched) return;
        const pause = state.peek().failure ? 2000 : checkEvery;
        if (pause) next = setTimeout(invalidate, pause);
    }

    async function askOnce() {
        const startedAt = Date.now();
        const now = await version?.();
        const { answer, failure, of } = state.peek();
        const isSame = answer !== undefined && now !== undefined && now.revision === known?.revision && startedAt < askedAt + renewAfter;
        if (isSame) {
            if (failure || now.of !== of) state.value = { answer, of: now.of };
        } else {
            if (answer !== undefined && now && now.of !== of) state.value = {};
            const list = await ask();
            if (now && await owner!() !== now.of) return void (outdated = true); // it may be either profile's
            const isUnchanged = !version && checkEvery && !failure && JSON.stringify(list) === JSON.stringify(answer);
            if (!isUnchanged) state.value = { answer: list, of: now?.of };
            askedAt = startedAt;
        }
        known = now;
        trueAt = startedAt;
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
            clearTimeout(next);
            for (const end of forget) end();
        },
    });
    return Object.assign(state, { refresh, reload });
}
