// The program's settings, each with a value even where the program has stored none:
//
//     settings.value.theme_mode
//     await changeSettings({ theme_mode: "dark" });
//
// A change shows at once, and springs back if the program refuses it; then the call rejects.
import { computed, signal } from "@preact/signals";
import { afterUpdates, call } from "./bridge.ts";
import { live } from "./live.ts";
import type { ITolmo } from "./program.ts";

export type Settings = { [Name in Exclude<keyof ITolmo, OfOtherSystems>]-?: NonNullable<ITolmo[Name]> };
type OfOtherSystems = "tray_icon" | "enable_tray_speed" | `tolmo_${"redir" | "tproxy"}_${string}`;

const whenAbsent = {
    app_log_level: "info", app_log_max_size: 128, app_log_max_count: 8, auto_log_clean: 0,
    language: "", theme_mode: "system", theme_setting: {} as Settings["theme_setting"], start_page: "/",
    menu_icon: "monochrome", menu_order: [], collapse_navbar: false, notice_position: "top-right", home_cards: {},
    traffic_graph: true, enable_memory_usage: true, pause_render_traffic_stats_on_blur: true, test_list: [],
    enable_group_icon: true, proxy_group_tools_position: "right", proxy_layout_column: 6,
    enable_hover_jump_navigator: true, hover_jump_navigator_delay: 280,
    tray_event: "main_window", tray_proxy_groups_display_mode: "default", tray_inline_outbound_modes: false,
    common_tray_icon: false, sysproxy_tray_icon: false, tun_tray_icon: false,
    hotkeys: [], enable_global_hotkey: true,
    enable_auto_launch: false, enable_silent_start: false, startup_script: "",
    enable_auto_light_weight_mode: false, auto_light_weight_minutes: 10,
    enable_system_proxy: false, enable_tun_mode: false, enable_proxy_guard: false, proxy_guard_duration: 30,
    use_default_bypass: true, system_proxy_bypass: "", enable_bypass_check: true, proxy_host: "127.0.0.1",
    proxy_auto_config: false, pac_file_content: "", env_type: "powershell",
    enable_dns_settings: false, profile_dns_settings: {},
    brask_core: "tolmo-mihomo", enable_external_controller: false, web_ui_list: [],
    tolmo_mixed_port: 7897, tolmo_socks_port: 7898, tolmo_socks_enabled: false, tolmo_port: 7899, tolmo_http_enabled: false,
    auto_close_connection: false, auto_switch_selector_group: true, enable_builtin_enhanced: true,
    default_latency_test: "", default_latency_timeout: 10_000,
    enable_auto_delay_detection: false, auto_delay_detection_interval_minutes: 5,
    enable_auto_backup_schedule: false, auto_backup_interval_hours: 24, auto_backup_on_change: true,
    webdav_url: "", webdav_username: "", webdav_password: "", auto_check_update: true,
} satisfies Settings;

const absentAtZero = ["default_latency_timeout", "auto_delay_detection_interval_minutes", "proxy_layout_column"];

function complete(stored: Partial<ITolmo> = {}): Settings {
    const present = Object.entries(stored)
        .filter(([name, value]) => value !== null && !(absentAtZero.includes(name) && Number(value) <= 0));
    return { ...whenAbsent, ...Object.fromEntries(present) } as Settings;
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
