#include "config/tolmo.h"

#include "base/ascii_lower.h"
#include "brask-tolmo-i18n/translation.h"
#include "platform/user.h"

namespace tolmo {

namespace {

constexpr std::string_view default_pac_script =
    "function FindProxyForURL(url, host) {\n"
    "  return \"PROXY 127.0.0.1:%mixed-port%; SOCKS5 127.0.0.1:%mixed-port%; DIRECT;\";\n"
    "}\n";

}  // namespace

std::string_view system_language() {
    for (auto const& language : ui_languages())
        if (auto const supported = resolve_supported_language(language)) return *supported;
    return "zh";
}

ITolmo ITolmo::defaults() {
    return {
        .app_log_max_size = 128,
        .app_log_max_count = 8,
        .language = system_language(),
        .theme_mode = "system",
        .env_type = "bash",
        .start_page = "/",
        .traffic_graph = true,
        .enable_memory_usage = true,
        .enable_group_icon = true,
        .pause_render_traffic_stats_on_blur = true,
        .common_tray_icon = false,
        .menu_icon = "monochrome",
        .notice_position = "top-right",
        .collapse_navbar = false,
        .sysproxy_tray_icon = false,
        .tun_tray_icon = false,
        .enable_auto_launch = false,
        .enable_silent_start = false,
        .enable_system_proxy = false,
        .enable_proxy_guard = false,
        .enable_bypass_check = true,
        .enable_dns_settings = false,
        .use_default_bypass = true,
        .proxy_guard_duration = 30,
        .proxy_auto_config = false,
        .pac_file_content = default_pac_script,
        .proxy_host = "127.0.0.1",
        .brask_core = core_builds.front(),
        .enable_global_hotkey = true,
        .auto_close_connection = true,
        .auto_switch_selector_group = true,
        .auto_check_update = true,
        .enable_builtin_enhanced = true,
        .auto_log_clean = 2,
        .enable_auto_backup_schedule = false,
        .auto_backup_interval_hours = 24,
        .auto_backup_on_change = true,
        .tolmo_mixed_port = 7897,
        .tolmo_socks_port = 7898,
        .tolmo_socks_enabled = false,
        .tolmo_port = 7899,
        .tolmo_http_enabled = false,
        .tray_proxy_groups_display_mode = "default",
        .tray_inline_outbound_modes = false,
        .enable_auto_light_weight_mode = false,
        .auto_light_weight_minutes = 10,
        .enable_hover_jump_navigator = true,
        .hover_jump_navigator_delay = 280,
        .enable_external_controller = false,
    };
}

LogLevel ITolmo::get_log_level() const {
    auto text = ascii_lower(app_log_level.value_or(""));
    if (text == "silent") return LogLevel::Off;
    if (text == "error") return LogLevel::Error;
    if (text == "warn") return LogLevel::Warn;
    if (text == "debug") return LogLevel::Debug;
    if (text == "trace") return LogLevel::Trace;
    return LogLevel::Info;
}

LogRotation ITolmo::log_rotation() const {
    LogRotation defaults;
    return {.max_size_kib = app_log_max_size.value_or(defaults.max_size_kib),
            .max_files = app_log_max_count.value_or(defaults.max_files)};
}

}  // namespace tolmo
