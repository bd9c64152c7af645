// What has happened lately: the program's events, the newest first.
import { signal } from "@preact/signals";
import { listen } from "./bridge.ts";
import type { Events } from "./program.ts";
import type { TextName } from "./texts.ts";

export interface SeenEvent {
    number: number;
    time: Date;
    title: TextName;
    detail: string;
}

const titles: Record<keyof Events, TextName> = {
    "tolmo://refresh-brask-config": "core_settings_changed",
    "tolmo://refresh-tolmo-config": "settings_changed",
    "tolmo://refresh-profiles": "profiles_changed",
    "tolmo://refresh-proxy-config": "proxies_changed",
    "tolmo://notice-message": "notice",
    "profile-changed": "profile_switched",
    "tolmo://timer-updated": "update_timer_set",
    "profile-update-started": "profile_update_started",
    "profile-update-completed": "profile_updated",
    "tolmo://run-state-changed": "core_state_changed",
    "tolmo://pending-failures-changed": "open_problems_changed",
};
const kept = 500;
export const recentEvents = signal<SeenEvent[]>([]);

// Once at the page's start: what nobody listens to is lost.
export function rememberEvents() {
    let number = 0;
    for (const [event, title] of Object.entries(titles) as [keyof Events, TextName][]) {
        listen(event, (payload) => {
            const seen = { number: ++number, time: new Date(), title, detail: detailOf(payload) };
            recentEvents.value = [seen, ...recentEvents.peek().slice(0, kept - 1)];
        });
    }
}

function detailOf(payload: Events[keyof Events]): string {
    if (typeof payload === "string") return payload;
    if (Array.isArray(payload)) return payload[1] || payload[0];
    return payload && "uid" in payload ? String(payload.uid) : "";
}
