// The program's settings, each with a value even where the program has stored none:
//
//     settings.value.theme_mode
//     await changeSettings({ theme_mode: "dark" });
//
// A change shows at once, and springs back if the program refuses it; then the call rejects.
import { computed, signal } from "@preact/signals";
import { afterUpdates, call } from "./bridge.ts";
import { live } from "./live.ts";
import { absentSettings, type ITolmo } from "./program.ts";

export type Settings = { [Name in Exclude<keyof ITolmo, OfOtherSystems>]-?: NonNullable<ITolmo[Name]> };
type OfOtherSystems = "tray_icon" | "enable_tray_speed" | `tolmo_${"redir" | "tproxy"}_${string}`;

const absentAtZero = ["default_latency_timeout", "auto_delay_detection_interval_minutes", "proxy_layout_column"];

function complete(stored: Partial<ITolmo> = {}): Settings {
    const present = Object.entries(stored)
        .filter(([name, value]) => value !== null && !(absentAtZero.includes(name) && Number(value) <= 0));
    return { ...(absentSettings satisfies Settings), ...Object.fromEntries(present) };
}

export const storedSettings = live(() => call("get_tolmo_config"), "tolmo://refresh-tolmo-config");
const unconfirmed = signal<readonly Partial<Settings>[]>([]);
export const settings = computed<Settings>(() => Object.assign(complete(storedSettings.value.answer), ...unconfirmed.value));

// Sends the fields that differ from what is stored. With `again` it sends all, for the sake of their effects.
export async function changeSettings(patch: Partial<Settings>, { again = false } = {}) {
    unconfirmed.value = [...unconfirmed.peek(), patch];
    try {
        await afterUpdates(async () => {
            const stored = complete(storedSettings.peek().answer);
            const changed = Object.entries(patch)
                .filter(([name, value]) => again || JSON.stringify(value) !== JSON.stringify(stored[name as keyof Settings]));
            if (changed.length === 0) return;
            await call("patch_tolmo_config", { payload: Object.fromEntries(changed) }).finally(storedSettings.refresh);
        });
    } finally {
        unconfirmed.value = unconfirmed.peek().filter((other) => other !== patch);
    }
}
