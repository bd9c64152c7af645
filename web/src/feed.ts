// A live feed of the core. It is opened again whenever it ends, until the caller leaves it:
//
//     const leave = follow<CoreTraffic>((onMessage) => call("plugin:mihomo|ws_traffic", { onMessage }), (frame) => …);
//
// Wrap it in `whileCoreIsShown` of run_state.ts, so that it rests without a core or a visible window.
import { call, channel } from "./bridge.ts";
import type { Channel } from "./program.ts";

interface Times {
    silence?: number; // after which the feed counts as lost; without it, never
    pause: number; // before it is opened again
}

// A core that hangs leaves its feeds open, so one that sends each second is lost when it falls silent.
const eachSecond: Times = { silence: 3000, pause: 1000 };
export const mayBeSilent: Times = { pause: 1000 };

type Open<T> = (onMessage: Channel<T | string>) => Promise<string>;

export function follow<T extends object>(open: Open<T>, hear: (frame: T) => void, times = eachSecond): () => void {
    const left = new AbortController();
    void (async () => {
        while (!left.signal.aborted) {
            await untilOver(open, hear, times.silence, left.signal);
            if (!left.signal.aborted) await new Promise((done) => setTimeout(done, times.pause));
        }
    })();
    return () => left.abort();
}

function untilOver<T>(open: Open<T>, hear: (frame: T) => void, silence: number | undefined, left: AbortSignal) {
    return new Promise<void>((over) => {
        let waiting: ReturnType<typeof setTimeout> | undefined;
        function expectFrame() {
            clearTimeout(waiting);
            if (silence) waiting = setTimeout(end, silence);
        }
        function end() {
            clearTimeout(waiting);
            frames.close();
            left.removeEventListener("abort", end);
            // The core never answers a close frame. The call fails if the program has forgotten the feed already.
            opened.then((id) => call("plugin:mihomo|ws_disconnect", { id, forceTimeout: 0 })).catch(() => {});
            over();
        }
        const frames = channel<T | string>((frame) => {
            if (typeof frame === "string") return end(); // it broke, and this says why
            expectFrame();
            hear(frame);
        });
        expectFrame();
        left.addEventListener("abort", end);
        const opened = open(frames.id);
        opened.catch(end);
    });
}
