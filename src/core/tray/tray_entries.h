// The entries that the tray's menu always has: identifier, text, and what a click does. tray_menu.cpp says where in the
// menu each stands.
//
//     action("tray_exit")    // an identifier without a row doesn't compile
#pragma once

#include <algorithm>
#include <string_view>

namespace tolmo {

// feat/desktop_actions.cpp carries them out.
class TrayActions {
public:
    virtual ~TrayActions() = default;
    virtual void open_dashboard() const = 0;
    virtual void use_rule_mode() const = 0;
    virtual void use_global_mode() const = 0;
    virtual void use_direct_mode() const = 0;
    virtual void toggle_system_proxy() const = 0;
    virtual void toggle_tun_mode() const = 0;
    virtual void toggle_lightweight_mode() const = 0;
    virtual void open_configuration_folder() const = 0;
    virtual void open_core_folder() const = 0;
    virtual void open_log_folder() const = 0;
    virtual void open_application_log() const = 0;
    virtual void open_log_of_core() const = 0;
    virtual void copy_env() const = 0;
    virtual void close_all_connections() const = 0;
    virtual void restart_brask_core() const = 0;
    virtual void restart_application() const = 0;
    virtual void exit_application() const = 0;
};

struct TrayEntry {
    using Action = void (TrayActions::*)() const;

    // With all three, or it doesn't compile.
    consteval TrayEntry(std::string_view id, std::string_view text, Action action)
        : id(id), text(text), action(action) {}

    std::string_view id;
    std::string_view text;  // its key in the translations
    Action action;
};

// For an entry that only tells something.
inline constexpr TrayEntry::Action no_action = nullptr;

inline constexpr TrayEntry tray_entries[] = {
    {"tray_dashboard", "tray.dashboard", &TrayActions::open_dashboard},
    {"tray_rule_mode", "tray.ruleMode", &TrayActions::use_rule_mode},
    {"tray_global_mode", "tray.globalMode", &TrayActions::use_global_mode},
    {"tray_direct_mode", "tray.directMode", &TrayActions::use_direct_mode},
    {"tray_system_proxy", "tray.systemProxy", &TrayActions::toggle_system_proxy},
    {"tray_tun_mode", "tray.tunMode", &TrayActions::toggle_tun_mode},
    {"tray_lightweight_mode", "tray.lightweightMode", &TrayActions::toggle_lightweight_mode},
    {"tray_conf_dir", "tray.confDir", &TrayActions::open_configuration_folder},
    {"tray_core_dir", "tray.coreDir", &TrayActions::open_core_folder},
    {"tray_logs_dir", "tray.logsDir", &TrayActions::open_log_folder},
    {"tray_app_log", "tray.appLog", &TrayActions::open_application_log},
    {"tray_core_log", "tray.coreLog", &TrayActions::open_log_of_core},
    {"tray_copy_env", "tray.copyEnv", &TrayActions::copy_env},
    {"tray_close_all_connections", "tray.closeAllConnections", &TrayActions::close_all_connections},
    {"tray_restart_brask", "tray.restartBrask", &TrayActions::restart_brask_core},
    {"tray_restart_app", "tray.restartApp", &TrayActions::restart_application},
    {"tray_tolmo_version", "tray.tolmoVersion", no_action},
    {"tray_exit", "tray.exit", &TrayActions::exit_application},
};

// Nothing if there is none.
constexpr TrayEntry const* find_tray_entry(std::string_view id) {
    auto const* found = std::ranges::find(tray_entries, id, &TrayEntry::id);
    return found == std::end(tray_entries) ? nullptr : found;
}

// An identifier as an argument, with its row.
struct TrayEntryId {
    consteval TrayEntryId(char const* id) : entry(*find_tray_entry(id)) {}
    TrayEntry const& entry;
};

}  // namespace tolmo
