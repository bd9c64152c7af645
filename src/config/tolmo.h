// The settings of the program: the schema of "tolmo.yaml" and of what the page gets and changes.
//
// An absent field isn't set. What that means stands in its row: value_of<&ITolmo::auto_log_clean>(settings). It
// can differ from what a new program starts with.
//
// A patch is a record that has only the fields to change: `merge(settings, patch)`; what must follow is
// `marks_of(patch)`, a set of SettingsEffects.
#pragma once

#include "config/encrypted_text.h"
#include "config/settings_effect.h"
#include "data/record.h"
#include "tracing-marlow/event.h"
#include "tracing-marlow/rotating_file.h"

namespace tolmo {

// The builds of the core that ship with the program; the first is the default.
inline constexpr std::array<std::string_view, 2> core_builds{"tolmo-mihomo", "tolmo-mihomo-alpha"};

inline constexpr std::string_view default_pac_script =
    "function FindProxyForURL(url, host) {\n"
    "  return \"PROXY 127.0.0.1:%mixed-port%; SOCKS5 127.0.0.1:%mixed-port%; DIRECT;\";\n"
    "}\n";

// The user's colours and style sheet for the page.
struct ITolmoTheme {
    // No row of the theme gives a fallback, so a reader has to handle each absent value itself.
    std::optional<Text> primary_color;
    std::optional<Text> secondary_color;
    std::optional<Text> primary_text;
    std::optional<Text> secondary_text;
    std::optional<Text> info_color;
    std::optional<Text> error_color;
    std::optional<Text> warning_color;
    std::optional<Text> success_color;
    std::optional<Text> font_family;
    std::optional<Text> css_injection;

    static constexpr Rules rules{.all_defaulted = true};
    static constexpr auto fields = std::array{
        field<&ITolmoTheme::primary_color>("primary_color"),
        field<&ITolmoTheme::secondary_color>("secondary_color"),
        field<&ITolmoTheme::primary_text>("primary_text"),
        field<&ITolmoTheme::secondary_text>("secondary_text"),
        field<&ITolmoTheme::info_color>("info_color"),
        field<&ITolmoTheme::error_color>("error_color"),
        field<&ITolmoTheme::warning_color>("warning_color"),
        field<&ITolmoTheme::success_color>("success_color"),
        field<&ITolmoTheme::font_family>("font_family"),
        field<&ITolmoTheme::css_injection>("css_injection"),
    };
};

// An address that the page's test cards try.
struct ITolmoTestItem {
    // Nothing here makes a uid present or distinct, so a lookup by uid has to allow for neither.
    std::optional<Text> uid;
    std::optional<Text> name;
    std::optional<Text> icon;
    std::optional<Text> url;

    static constexpr Rules rules{.all_defaulted = true};
    static constexpr auto fields = std::array{
        field<&ITolmoTestItem::uid>("uid"),
        field<&ITolmoTestItem::name>("name"),
        field<&ITolmoTestItem::icon>("icon"),
        field<&ITolmoTestItem::url>("url"),
    };
};

// Whether the user's own DNS settings apply while a profile is the current one.
struct ProfileDnsSettings {
    // A plain bool, so an entry for a profile is a decision either way. A profile without an entry
    // is undecided and goes by enable_dns_settings.
    bool enabled = false;
    // Agreement is to one fingerprint, not to the profile as such: when the profile's DNS settings
    // change, their fingerprint no longer equals this one.
    std::optional<Text> confirmation;  // the fingerprint of the profile's DNS settings that were given up

    static constexpr auto fields = std::array{
        field<&ProfileDnsSettings::enabled>("enabled"),
        field<&ProfileDnsSettings::confirmation>("confirmation").defaulted().omitted(),
    };
    bool operator==(ProfileDnsSettings const&) const = default;
};

// A setting lives in two places: the member here and its row in the table below, which carries its
// name in the file, its fallback and its effects. Code that goes by the table doesn't see a member
// without a row.
struct ITolmo {
    // What the program starts with. The language is the system's.
    static ITolmo defaults();

    // A supported one: the setting's or, if that is none, the one that the desktop's user prefers.
    std::string_view get_language() const;
    LogLevel get_log_level() const;
    LogRotation log_rotation() const;

    // Kept as text, so an unknown level can be held here; get_log_level decides what it means.
    std::optional<Text> app_log_level;
    std::optional<std::uint64_t> app_log_max_size;
    // With the fallbacks, 8 files of 128 KiB each, the logs come to about 1 MiB.
    std::optional<std::uint64_t> app_log_max_count;
    // May be absent or unsupported, so readers take get_language instead. A change also concerns
    // the tray's menu and tooltip, as its row marks.
    std::optional<Text> language;
    std::optional<Text> theme_mode;
    std::optional<Text> tray_event;  // what a click on the tray icon does
    // The two kinds of fallback differ here: a file without this key is read as "powershell",
    // while a new program starts with "bash".
    std::optional<Text> env_type;    // for which shell proxy variables are copied
    std::optional<Text> start_page;
    std::optional<Text> startup_script;
    std::optional<bool> traffic_graph;
    std::optional<bool> enable_memory_usage;
    std::optional<bool> enable_group_icon;
    std::optional<bool> pause_render_traffic_stats_on_blur;
    std::optional<bool> common_tray_icon;  // the user's own icon
    std::optional<Text> menu_icon;
    // Its row has no fallback, so a reader has to tell an absent order from an empty one.
    std::optional<std::vector<Text>> menu_order;
    std::optional<Text> proxy_group_tools_position;
    std::optional<Text> notice_position;
    std::optional<bool> collapse_navbar;
    // As with the tray icon settings for the user's own icon and for TUN, a change touches the
    // icon but not the tray's menu or tooltip.
    std::optional<bool> sysproxy_tray_icon;
    std::optional<bool> tun_tray_icon;
    // Unlike enable_system_proxy, its row doesn't spell out what an absent value counts as. A
    // change concerns the core as well as the tray's menu, icon and tooltip.
    std::optional<bool> enable_tun_mode;
    std::optional<bool> enable_auto_launch;
    std::optional<bool> enable_silent_start;
    // Concerns the desktop and the tray: its row doesn't mark UpdateCoreConfig, so switching it
    // alone doesn't ask for a new core configuration.
    std::optional<bool> enable_system_proxy;
    // Shares the SystemProxy effect with proxy_guard_duration, so changing either has the system
    // proxy dealt with anew.
    std::optional<bool> enable_proxy_guard;
    std::optional<bool> enable_bypass_check;
    // Only a preference for profiles that have no entry in profile_dns_settings. Its row marks no
    // effect, so whoever changes it has to bring about a new build separately.
    std::optional<bool> enable_dns_settings;
    // Not optional, so no entries and no such key are the same state. The transparent comparison
    // permits lookups by other types that compare with Text, without making one.
    std::map<Text, ProfileDnsSettings, std::less<>> profile_dns_settings;  // by the profile's uid
    std::optional<bool> use_default_bypass;
    // No fallback stands in its row, whereas use_default_bypass counts as true; a settings file
    // with neither key thus has the default list switched on and no text of the user's.
    std::optional<Text> system_proxy_bypass;
    std::optional<std::uint64_t> proxy_guard_duration;  // seconds
    std::optional<bool> proxy_auto_config;              // a PAC address instead of a fixed proxy
    // A file without this key counts as having an empty script, and only a new program starts with
    // default_pac_script. The script's text alone doesn't switch PAC on; that is
    // proxy_auto_config.
    std::optional<Text> pac_file_content;
    // Marks SystemProxy alone: it is the host that the desktop is told, and the core's
    // configuration isn't rebuilt for it.
    std::optional<Text> proxy_host;
    std::optional<ITolmoTheme> theme_setting;
    std::optional<std::vector<Text>> web_ui_list;
    // The text isn't checked here, so read it through selected_core: " tolmo-mihomo-alpha " is
    // trimmed and accepted, while an unknown name gives tolmo-mihomo. Its row marks no effect, so
    // a patch of it alone changes nothing in the running core.
    std::optional<Text> brask_core;  // one of core_builds
    // Each entry is one text with the function before the comma and the key after it. A change
    // concerns the tray menu, too.
    std::optional<std::vector<Text>> hotkeys;
    // Has an effect of its own, so a change of reach needn't register the hotkeys as a changed
    // list does.
    std::optional<bool> enable_global_hotkey;
    // A plain Value, so the schema accepts whatever shape the page stores.
    std::optional<Value> home_cards;
    // Absent it counts as false, but a new program starts with true, so existing settings without
    // the key don't begin to close connections.
    std::optional<bool> auto_close_connection;
    std::optional<bool> auto_switch_selector_group;
    std::optional<bool> auto_check_update;
    std::optional<Text> default_latency_test;
    // Sixteen signed bits end at 32767, so about 32.7 seconds is the longest timeout that fits. An
    // absent one counts as 10000.
    std::optional<std::int16_t> default_latency_timeout;  // milliseconds
    std::optional<bool> enable_auto_delay_detection;
    // Counts as 5 if absent, whether or not detection is on; the switch is a field of its own,
    // without a fallback in its row.
    std::optional<std::uint64_t> auto_delay_detection_interval_minutes;
    std::optional<bool> enable_builtin_enhanced;
    std::optional<std::uint8_t> proxy_layout_column;
    std::optional<std::vector<ITolmoTestItem>> test_list;
    // A code, not a number of days: the 2 that a new program starts with means 7 days. An absent
    // field counts as 0, which cleans nothing, so older settings don't lose logs unasked.
    std::optional<std::int32_t> auto_log_clean;
    // The schedule is off unless chosen, while auto_backup_on_change is on. Both share the
    // AutoBackup effect with the interval, so a patch of any of the three has the backups set up
    // anew.
    std::optional<bool> enable_auto_backup_schedule;
    std::optional<std::uint64_t> auto_backup_interval_hours;
    std::optional<bool> auto_backup_on_change;
    // The three ports default to 7897, 7898 and 7899, so they don't collide out of the box. The
    // types allow equal ports and zero, so checks of that kind belong to whoever takes in a patch.
    std::optional<std::uint16_t> tolmo_mixed_port;
    std::optional<std::uint16_t> tolmo_socks_port;
    // Off by default, like tolmo_http_enabled. A port can thus be set and kept while its switch is
    // off.
    std::optional<bool> tolmo_socks_enabled;
    std::optional<std::uint16_t> tolmo_port;
    std::optional<bool> tolmo_http_enabled;
    // The address is kept through encrypted_text just like the user name and the password, so none
    // of the three rows may lose its kept_as without changing how stored settings are read.
    std::optional<Text> webdav_url;
    std::optional<Text> webdav_username;
    std::optional<Text> webdav_password;
    std::optional<Text> tray_proxy_groups_display_mode;
    std::optional<bool> tray_inline_outbound_modes;
    // This switch marks LightweightMode but the minutes below don't, so a patch with only the
    // minutes brings about no effect.
    std::optional<bool> enable_auto_light_weight_mode;
    std::optional<std::uint64_t> auto_light_weight_minutes;
    std::optional<bool> enable_hover_jump_navigator;
    // Marks no effect, like the switch above it: nothing in the running program has to follow a
    // change.
    std::optional<std::uint64_t> hover_jump_navigator_delay;  // milliseconds
    std::optional<bool> enable_external_controller;

    static constexpr Rules rules{.all_defaulted = true, .doc = " ### `tolmo.yaml` schema"};
    using enum SettingsEffect;
    // One row per setting. counts_as says what an absent field means, starts_as what a new program
    // gets, and defaults_to serves as both. marks lists what has to follow a change, so leaving
    // out an effect means that the new value is stored but not carried out until something else
    // does it.
    static constexpr auto fields = std::array{
        field<&ITolmo::app_log_level>("app_log_level")
            .counts_as("info")
            .marks(effects(AppLogLevel))
            .doc(" silent | error | warn | info | debug | trace"),
        field<&ITolmo::app_log_max_size>("app_log_max_size")
            .defaults_to(128)
            .marks(effects(LogFiles))
            .doc(" Maximum app log size in KiB."),
        field<&ITolmo::app_log_max_count>("app_log_max_count")
            .defaults_to(8)
            .machine_word()
            .marks(effects(LogFiles)),
        field<&ITolmo::language>("language").marks(effects(Language, TrayMenu, TrayTooltip)),
        field<&ITolmo::theme_mode>("theme_mode").defaults_to("system").doc(" `light` or `dark` or `system`"),
        field<&ITolmo::tray_event>("tray_event").counts_as("main_window").marks(effects(TrayClickEvent)),
        field<&ITolmo::env_type>("env_type").counts_as("powershell").starts_as("bash"),
        field<&ITolmo::start_page>("start_page").defaults_to("/"),
        field<&ITolmo::startup_script>("startup_script"),
        field<&ITolmo::traffic_graph>("traffic_graph").defaults_to(true),
        field<&ITolmo::enable_memory_usage>("enable_memory_usage")
            .defaults_to(true)
            .doc(" show memory info (only for Mihomo)"),
        field<&ITolmo::enable_group_icon>("enable_group_icon").defaults_to(true).omitted(),
        field<&ITolmo::pause_render_traffic_stats_on_blur>("pause_render_traffic_stats_on_blur")
            .defaults_to(true),
        field<&ITolmo::common_tray_icon>("common_tray_icon")
            .defaults_to(false)
            .omitted()
            .marks(effects(TrayIcon)),
        field<&ITolmo::menu_icon>("menu_icon").defaults_to("monochrome").omitted(),
        field<&ITolmo::menu_order>("menu_order").omitted(),
        field<&ITolmo::proxy_group_tools_position>("proxy_group_tools_position").counts_as("right").omitted(),
        field<&ITolmo::notice_position>("notice_position").defaults_to("top-right").omitted(),
        field<&ITolmo::collapse_navbar>("collapse_navbar").defaults_to(false),
        field<&ITolmo::sysproxy_tray_icon>("sysproxy_tray_icon").defaults_to(false).marks(effects(TrayIcon)),
        field<&ITolmo::tun_tray_icon>("tun_tray_icon").defaults_to(false).marks(effects(TrayIcon)),
        field<&ITolmo::enable_tun_mode>("enable_tun_mode")
            .marks(effects(UpdateCoreConfig, TrayMenu, TrayIcon, TrayTooltip)),
        field<&ITolmo::enable_auto_launch>("enable_auto_launch")
            .defaults_to(false)
            .marks(effects(AutoLaunch)),
        field<&ITolmo::enable_silent_start>("enable_silent_start").defaults_to(false),
        field<&ITolmo::enable_system_proxy>("enable_system_proxy")
            .defaults_to(false)
            .marks(effects(SystemProxy, TrayMenu, TrayIcon, TrayTooltip)),
        field<&ITolmo::enable_proxy_guard>("enable_proxy_guard")
            .defaults_to(false)
            .marks(effects(SystemProxy)),
        field<&ITolmo::enable_bypass_check>("enable_bypass_check").defaults_to(true),
        field<&ITolmo::enable_dns_settings>("enable_dns_settings")
            .defaults_to(false)
            .doc(" Initial DNS override preference for profiles without a saved setting."),
        field<&ITolmo::profile_dns_settings>("profile_dns_settings").defaulted().omitted().unpatched(),
        field<&ITolmo::use_default_bypass>("use_default_bypass")
            .defaults_to(true)
            .marks(effects(SystemProxy)),
        field<&ITolmo::system_proxy_bypass>("system_proxy_bypass").marks(effects(SystemProxy)),
        field<&ITolmo::proxy_guard_duration>("proxy_guard_duration")
            .defaults_to(30)
            .marks(effects(SystemProxy)),
        field<&ITolmo::proxy_auto_config>("proxy_auto_config").defaults_to(false).marks(effects(SystemProxy)),
        field<&ITolmo::pac_file_content>("pac_file_content")
            .counts_as("")
            .starts_as(default_pac_script)
            .marks(effects(SystemProxy)),
        field<&ITolmo::proxy_host>("proxy_host").defaults_to("127.0.0.1").marks(effects(SystemProxy)),
        field<&ITolmo::theme_setting>("theme_setting"),
        field<&ITolmo::web_ui_list>("web_ui_list"),
        field<&ITolmo::brask_core>("brask_core").defaults_to(core_builds.front()).omitted(),
        field<&ITolmo::hotkeys>("hotkeys")
            .omitted()
            .marks(effects(Hotkeys, TrayMenu))
            .doc(" format: {func},{key}"),
        field<&ITolmo::enable_global_hotkey>("enable_global_hotkey")
            .defaults_to(true)
            .marks(effects(GlobalHotkeys)),
        field<&ITolmo::home_cards>("home_cards"),
        field<&ITolmo::auto_close_connection>("auto_close_connection").counts_as(false).starts_as(true),
        field<&ITolmo::auto_switch_selector_group>("auto_switch_selector_group").defaults_to(true),
        field<&ITolmo::auto_check_update>("auto_check_update").defaults_to(true),
        field<&ITolmo::default_latency_test>("default_latency_test"),
        field<&ITolmo::default_latency_timeout>("default_latency_timeout").counts_as(10'000),
        field<&ITolmo::enable_auto_delay_detection>("enable_auto_delay_detection"),
        field<&ITolmo::auto_delay_detection_interval_minutes>("auto_delay_detection_interval_minutes")
            .counts_as(5)
            .doc(" 自动检测当前节点延迟的间隔（分钟）"),
        field<&ITolmo::enable_builtin_enhanced>("enable_builtin_enhanced")
            .defaults_to(true)
            .marks(effects(UpdateCoreConfig)),
        field<&ITolmo::proxy_layout_column>("proxy_layout_column").counts_as(6),
        field<&ITolmo::test_list>("test_list"),
        field<&ITolmo::auto_log_clean>("auto_log_clean")
            .counts_as(0)
            .starts_as(2)
            .doc(" 0: 不清理; 1: 1天；2: 7天; 3: 30天; 4: 90天"),
        field<&ITolmo::enable_auto_backup_schedule>("enable_auto_backup_schedule")
            .defaults_to(false)
            .marks(effects(AutoBackup)),
        field<&ITolmo::auto_backup_interval_hours>("auto_backup_interval_hours")
            .defaults_to(24)
            .marks(effects(AutoBackup))
            .doc(" Automatic backup interval in hours"),
        field<&ITolmo::auto_backup_on_change>("auto_backup_on_change")
            .defaults_to(true)
            .marks(effects(AutoBackup)),
        field<&ITolmo::tolmo_mixed_port>("tolmo_mixed_port")
            .defaults_to(7897)
            .marks(effects(UpdateCoreConfig)),
        field<&ITolmo::tolmo_socks_port>("tolmo_socks_port")
            .defaults_to(7898)
            .marks(effects(UpdateCoreConfig)),
        field<&ITolmo::tolmo_socks_enabled>("tolmo_socks_enabled")
            .defaults_to(false)
            .marks(effects(UpdateCoreConfig)),
        field<&ITolmo::tolmo_port>("tolmo_port").defaults_to(7899).marks(effects(UpdateCoreConfig)),
        field<&ITolmo::tolmo_http_enabled>("tolmo_http_enabled")
            .defaults_to(false)
            .marks(effects(UpdateCoreConfig)),
        field<&ITolmo::webdav_url>("webdav_url").defaulted().omitted().kept_as(encrypted_text),
        field<&ITolmo::webdav_username>("webdav_username").defaulted().omitted().kept_as(encrypted_text),
        field<&ITolmo::webdav_password>("webdav_password").defaulted().omitted().kept_as(encrypted_text),
        field<&ITolmo::tray_proxy_groups_display_mode>("tray_proxy_groups_display_mode")
            .defaults_to("default")
            .omitted()
            .marks(effects(TrayMenu)),
        field<&ITolmo::tray_inline_outbound_modes>("tray_inline_outbound_modes")
            .defaults_to(false)
            .marks(effects(TrayMenu)),
        field<&ITolmo::enable_auto_light_weight_mode>("enable_auto_light_weight_mode")
            .defaults_to(false)
            .marks(effects(LightweightMode)),
        field<&ITolmo::auto_light_weight_minutes>("auto_light_weight_minutes")
            .defaults_to(10)
            .doc(" 自动进入轻量模式的延迟（分钟）"),
        field<&ITolmo::enable_hover_jump_navigator>("enable_hover_jump_navigator").defaults_to(true),
        field<&ITolmo::hover_jump_navigator_delay>("hover_jump_navigator_delay")
            .defaults_to(280)
            .doc(" 代理页面自动滚动延迟（毫秒）"),
        field<&ITolmo::enable_external_controller>("enable_external_controller")
            .defaults_to(false)
            .marks(effects(UpdateCoreConfig)),
    };
};

}  // namespace tolmo
