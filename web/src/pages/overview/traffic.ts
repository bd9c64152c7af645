// What goes through the core. No signal changes while nothing flows, so an idle page doesn't repaint.
import { computed, signal } from "@preact/signals";
import { call } from "../../bridge.ts";
import { follow } from "../../feed.ts";
import type { CoreConnectionsCount, CoreMemory, CoreTraffic } from "../../program.ts";
import { coreIsSilent, whileCoreIsShown } from "../../run_state.ts";
import { settings } from "../../settings.ts";
import { now, visible } from "../../visibility.ts";

// Of one second, in bytes.
export type Traffic = Pick<CoreTraffic, "up" | "down">;

export const seconds = 60;
const idle: readonly Traffic[] = Array(seconds).fill({ up: 0, down: 0 });
export const lastMinute = signal(idle); // the newest last

function record({ up, down }: Traffic) {
    const next = [...lastMinute.peek().slice(1), { up, down }];
    lastMinute.value = next.some((second) => second.up || second.down) ? next : idle;
}

// The core sends a frame each second, also to a feed that is opened again. One that hangs does neither.
const longestSilence = 7000;

// Once at the page's start, so that the graph is there when the overview is opened.
export function followTraffic() {
    whileCoreIsShown(() => {
        let silence: ReturnType<typeof setTimeout> | undefined;
        function expectFrame() {
            clearTimeout(silence);
            coreIsSilent.value = false;
            silence = setTimeout(() => void (coreIsSilent.value = true), longestSilence);
        }
        lastMinute.value = idle;
        expectFrame();
        const leave = follow<CoreTraffic>((onMessage) => call("plugin:mihomo|ws_traffic", { onMessage }), (frame) => {
            expectFrame();
            record(frame);
        });
        return () => {
            clearTimeout(silence);
            coreIsSilent.value = false;
            leave();
        };
    }, () => visible.value || !settings.value.pause_render_traffic_stats_on_blur);
}

const flows = computed(() => lastMinute.value.slice(-10).some(({ up, down }) => up || down));

// A figure whose feed is open only while the figure is shown. Every frame wakes several threads, so while
// nothing flows it takes just one each time that `now` moves on.
function figure(start: (show: (figure: number) => void) => () => void) {
    const readAt = signal(0);
    const isWanted = () => visible.value && (flows.value || readAt.value !== now.value);
    function show(figure: number) {
        value.value = figure;
        readAt.value = now.peek();
    }
    let leave: () => void;
    const value = signal(0, {
        watched: () => void (leave = whileCoreIsShown(() => start(show), isWanted)),
        unwatched: () => leave(),
    });
    return value;
}

export const connectionCount = figure((show) =>
    follow<CoreConnectionsCount>((onMessage) => call("plugin:mihomo|ws_connections_count", { onMessage }), ({ count }) => show(count)));

// The first frame always says 0.
export const memory = figure((show) =>
    follow<CoreMemory>((onMessage) => call("plugin:mihomo|ws_memory", { onMessage }), ({ inuse }) => inuse && show(inuse)));
