// Whether the window can be seen. While it is hidden or minimised, feeds, calls and timers rest.
import { effect, signal, untracked } from "@preact/signals";

export const visible = signal(true);

export function followVisibility() {
    const read = () => void (visible.value = !document.hidden);
    document.addEventListener("visibilitychange", read);
    read();
}

// The time in milliseconds, renewed twice a minute while it is shown: for ages and the uptime.
let stopTicking: () => void;
export const now = signal(Date.now(), {
    watched() {
        const tick = () => void (now.value = Date.now());
        stopTicking = effect(() => {
            if (!visible.value) return undefined;
            untracked(() => queueMicrotask(tick));
            const timer = setInterval(tick, 30_000);
            return () => clearInterval(timer);
        });
    },
    unwatched: () => stopTicking(),
});
