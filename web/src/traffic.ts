// What goes through the core: the last minute, second by second.
import { computed, signal } from "@preact/signals";
import { follow } from "./feed.ts";
import type { CoreTraffic as Traffic } from "./program.ts";

export const seconds = 60;
// The newest last; undefined while the core isn't running.
export const traffic = signal<readonly Traffic[] | undefined>([]);
export const coreIsGone = computed(() => !traffic.value);

// Once at the page's start, so that the graph is there when somebody looks.
export function followTraffic() {
    let vain = 0; // a core that starts, or starts anew, needs a moment
    follow<Traffic>("plugin:mihomo|ws_traffic", (frame) => {
        vain = frame ? 0 : vain + 1;
        if (frame) traffic.value = [...(traffic.peek() ?? []).slice(1 - seconds), frame];
        else if (vain > 2) traffic.value = undefined;
    });
}
