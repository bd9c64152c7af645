// A live feed of the core. It is opened again whenever it ends, for as long as somebody follows it:
//
//     const leave = follow<Traffic>("plugin:mihomo|ws_traffic", (frame) => …);
//
// `hear` gets each frame, and nothing (undefined) as soon as the feed is lost.
import { call, channel } from "./bridge.ts";

type Feed = "plugin:mihomo|ws_traffic";

// A core that hangs leaves its feeds open; but while it runs, each has a frame every second.
const usual = { silence: 3000, pause: 1000 };

export function follow<T extends object>(feed: Feed, hear: (frame?: T) => void, times = usual): () => void {
    const left = new AbortController();
    void (async () => {
        while (!left.signal.aborted) {
            await untilOver(feed, hear, times.silence, left.signal);
            if (left.signal.aborted) break;
            hear();
            await new Promise((done) => setTimeout(done, times.pause));
        }
    })();
    return () => left.abort();
}

async function untilOver<T>(feed: Feed, hear: (frame: T) => void, silence: number, left: AbortSignal) {
    await new Promise<void>((over) => {
        const end = () => {
            clearTimeout(waiting);
            frames.close();
            left.removeEventListener("abort", end);
            // In vain if the program has forgotten the feed already. The core never answers a close frame.
            opened.then((id) => call("plugin:mihomo|ws_disconnect", { id, forceTimeout: 0 })).catch(() => {});
            over();
        };
        const frames = channel<T | string>((frame) => {
            if (typeof frame === "string") return end(); // it broke, and this says why
            clearTimeout(waiting);
            waiting = setTimeout(end, silence);
            hear(frame);
        });
        let waiting = setTimeout(end, silence);
        left.addEventListener("abort", end);
        const opened = call(feed, { onMessage: frames.id });
        opened.catch(end);
    });
}
