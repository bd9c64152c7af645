// Every setting and command of the page, in its place.
import { call } from "../../bridge.ts";
import { desktopFacilities } from "../../facts.ts";
import { inUnit } from "../../format.ts";
import { languages, resolveLanguage } from "../../languages.ts";
import { confirm, openDialog } from "../../parts/dialog.tsx";
import { Select } from "../../parts/form.tsx";
import { routes } from "../../route.ts";
import { restartCore } from "../../run_state.ts";
import { changeSettings, settings } from "../../settings.ts";
import { t, type TextName } from "../../texts.ts";
import { ignoredProxyHint, SystemProxySwitch } from "../overview/network_card.tsx";
import { usualTestAddress } from "../proxies/delays.ts";
import { editStyleSheet, MenuOrderDialog, ThemeDialog } from "./appearance.tsx";
import { LocalBackups, WebDavBackups, WebDavDialog } from "./backups.tsx";
import { CoreBuild, CoreLogLevel, coreLogLevels, coreToggle, CoreUpgrade, ServiceControl, updateGeoData } from "./core.tsx";
import { DashboardsDialog, openControllerDialog, openTunDialog, tunStacks } from "./core_dialogs.tsx";
import { DnsSwitch, openDnsEditor } from "./dns.tsx";
import { StartupScript, trayIcon } from "./files.tsx";
import { hotkeyRows } from "./hotkeys.tsx";
import { Ports } from "./ports_dialog.tsx";
import { address, changing, command, custom, dialog, labelled, number, opener, type Row, select, toggle } from "./rows.tsx";
import { BypassDialog, editPacScript, leaveLanHost, ProxyEnvironment, ProxyHost, shells } from "./system_proxy.tsx";
import { UpdateCheck } from "./update.tsx";

const LanguageChoice = () => (
    <Select value={resolveLanguage(settings.value.language || navigator.language)} options={Object.entries(languages).map(([code, { name }]) => [code, name])}
        onChange={(language: string) => changing("language", () => changeSettings({ language }))} />
);

async function enterLightweightMode() {
    const { tray } = await call("get_desktop_facilities");
    const question = { title: t("lightweight_question"), text: t("lightweight_without_tray"), action: t("enter_now"), danger: false };
    if (tray || await confirm(question)) await call("entry_lightweight_mode");
}

const logAges = () => [[0, t("never")] as const, ...[1, 7, 30, 90].map((days, index) => [index + 1, inUnit(days, "day")] as const)];
const columnCounts = () => [[6, t("automatic")] as const, ...[1, 2, 3, 4, 5].map((count) => [count, String(count)] as const)];

export const sections: [name: TextName, rows: Row[]][] = [
    ["section_appearance", [
        custom("language", LanguageChoice, Object.values(languages).map(({ name }) => name)),
        select("theme_mode", labelled({ system: "theme_system", light: "theme_light", dark: "theme_dark" })),
        dialog("theme_setting", <ThemeDialog />, "primary_color", "secondary_color", "primary_text", "info_color", "error_color", "warning_color", "success_color", "font_family"),
        command("css_injection", "edit", editStyleSheet),
        select("start_page", labelled(routes)),
        dialog("menu_order", <MenuOrderDialog />),
        select("menu_icon", labelled({ monochrome: "icons_monochrome", colorful: "icons_colorful", disable: "none" })),
        toggle("collapse_navbar"),
        select("notice_position", labelled({ "top-right": "top_right", "top-left": "top_left", "bottom-right": "bottom_right", "bottom-left": "bottom_left" })),
        toggle("traffic_graph"),
        toggle("enable_memory_usage"),
        toggle("pause_render_traffic_stats_on_blur"),
    ]],
    ["section_start", [
        toggle("enable_auto_launch"),
        toggle("enable_silent_start"),
        custom("startup_script", StartupScript),
        command("lightweight_mode", "enter_now", enterLightweightMode),
        toggle("enable_auto_light_weight_mode"),
        number("auto_light_weight_minutes", 1, 1440),
    ]],
    ["enable_system_proxy", [
        { ...custom("enable_system_proxy", SystemProxySwitch), hint: ignoredProxyHint },
        toggle("enable_proxy_guard"),
        number("proxy_guard_duration", 1, 86_400),
        dialog("system_proxy_bypass", <BypassDialog />, "use_default_bypass", "enable_bypass_check"),
        custom("proxy_host", ProxyHost),
        toggle("proxy_auto_config"),
        command("pac_file_content", "edit", editPacScript),
        custom("env_type", ProxyEnvironment, shells.map(([, name]) => name)),
    ]],
    ["section_core", [
        custom("ports", Ports, "tolmo_mixed_port", "tolmo_socks_port", "tolmo_port"),
        { ...coreToggle("allow_lan", "allow-lan", "allowLan", leaveLanHost), holds: () => "LAN" },  // known by that name in every language
        coreToggle("ipv6", "ipv6", "ipv6"),
        coreToggle("unified_delay", "unified-delay", "unifiedDelay"),
        custom("core_log_level", CoreLogLevel, ...coreLogLevels),
        opener("enable_tun_mode", "edit", openTunDialog, ["MTU", ...tunStacks], "tun_stack", "tun_device", "tun_auto_route", "tun_strict_route", "tun_auto_detect_interface",
            "tun_dns_mode", "tun_dns_hijack", "tun_route_exclude"),
        opener("enable_external_controller", "edit", openControllerDialog, "address", "secret", "allow_private_network", "allowed_origins"),
        dialog("web_ui_list", <DashboardsDialog />),
    ]],
    ["dns", [
        custom("dns_override", DnsSwitch),
        command("dns_config", "edit", openDnsEditor),
        command("dns_cache", "clear", () => call("plugin:mihomo|flush_dns"), "cleared"),
        command("fake_ip_cache", "clear", () => call("plugin:mihomo|flush_fakeip"), "cleared"),
    ]],
    ["section_core_build", [
        custom("brask_core", CoreBuild, "build_stable", "build_alpha"),
        custom("core_version", CoreUpgrade, "update"),
        command("restart_core", "restart", restartCore, "core_restarted", "restart_core_failed"),
        command("geo_data", "update", updateGeoData),
        custom("service", ServiceControl, "install_service", "repair_service", "uninstall_service"),
    ]],
    ["proxies", [
        toggle("auto_close_connection"),
        toggle("auto_switch_selector_group"),
        address("default_latency_test", usualTestAddress),
        number("default_latency_timeout", 100, 32_767),
        toggle("enable_auto_delay_detection"),
        number("auto_delay_detection_interval_minutes", 1, 1440),
        toggle("enable_builtin_enhanced"),
        select("proxy_layout_column", columnCounts),
        toggle("enable_group_icon"),
        select("proxy_group_tools_position", labelled({ right: "right", left: "left" })),
        toggle("enable_hover_jump_navigator"),
        number("hover_jump_navigator_delay", 0, 5000),
    ]],
    ["section_tray", [
        select("tray_event", labelled({
            main_window: "show_window", tray_menu: "show_menu", system_proxy: "hotkey_toggle_system_proxy", tun_mode: "hotkey_toggle_tun_mode", disable: "do_nothing",
        })),
        select("tray_proxy_groups_display_mode", labelled({ default: "in_submenu", inline: "in_main_menu", disable: "none" })),
        toggle("tray_inline_outbound_modes"),
        trayIcon("common"),
        trayIcon("sysproxy"),
        trayIcon("tun"),
    ]],
    ["section_hotkeys", [
        { ...toggle("enable_global_hotkey"), hint: () => desktopFacilities.value.answer?.globalKeys === false ? t("hotkeys_under_wayland") : undefined },
        ...hotkeyRows,
    ]],
    ["section_backups", [
        opener("local_backups", "manage", () => openDialog(<LocalBackups />), "back_up_now", "restore", "import", "export"),
        toggle("enable_auto_backup_schedule"),
        number("auto_backup_interval_hours", 1, 168),
        toggle("auto_backup_on_change"),
        dialog("webdav_server", <WebDavDialog />, "address", "user_name", "password"),
        opener("webdav_backups", "manage", () => openDialog(<WebDavBackups />), "back_up_now", "restore"),
    ]],
    ["section_about", [
        custom("version", UpdateCheck, "check_now"),
        toggle("auto_check_update"),
        select("app_log_level", labelled({
            silent: "level_silent", error: "level_error", warn: "level_warning", info: "level_info", debug: "level_debug", trace: "level_trace",
        })),
        number("app_log_max_size", 1, 1_048_576),
        number("app_log_max_count", 1, 1000),
        select("auto_log_clean", logAges),
        command("open_app_dir", "open", () => call("open_app_dir")),
        command("open_core_dir", "open", () => call("open_core_dir")),
        command("open_logs_dir", "open", () => call("open_logs_dir")),
        command("diagnostic_info", "copy", () => call("export_diagnostic_info"), "copied"),
        command("devtools", "open", () => call("open_devtools")),
        command("restart_app", "restart", () => call("restart_app")),
        { ...command("exit_app", "exit", () => call("exit_app")), holds: () => `${t("exit")} ${t("exit_words")}` },
    ]],
];
