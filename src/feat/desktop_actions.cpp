#include "feat/desktop_actions.h"

#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/log.h"
#include "core/lightweight.h"
#include "core/notify/page_events.h"
#include "core/outage_notices.h"
#include "core/runstate/run_state.h"
#include "core/tray/tray_entries.h"
#include "core/tray/tray_menu.h"
#include "feat/brask_mode.h"
#include "feat/core_control.h"
#include "feat/node_choice.h"
#include "feat/open_files.h"
#include "feat/profile_switch.h"
#include "feat/proxy_env.h"
#include "feat/quit.h"
#include "feat/toggles.h"

namespace tolmo {

namespace {

enum class TrayClickAction : std::uint8_t { SystemProxy, TunMode, MainWindow, TrayMenu, Unknown };
constexpr auto words(TrayClickAction) {
    using enum TrayClickAction;
    return std::array{
        word(SystemProxy, "system_proxy", "SystemProxy"),
        word(TunMode, "tun_mode", "TunMode"),
        word(MainWindow, "main_window", "MainWindow"),
        word(TrayMenu, "tray_menu", "TrayMenu"),
        word(Unknown, "unknown", "Unknown"),
    };
}

void log_if_failed(Result<> const& opened) {
    if (!opened) log_failure(LogCategory::Tray, opened.failure());
}

// The services, for the task of one event.
class Action final : DesktopActions::Needs, TrayActions {
public:
    Action(Needs const& needs, Wait const& wait) : Needs(needs), wait_(wait) {}

    void on_tray_menu_event(std::string_view id, TrayIcon::Payload const& payload) const;
    void on_tray_icon_click() const;
    void execute(HotkeyFunction function) const;

private:
    void open_dashboard() const override;
    void use_rule_mode() const override { switch_mode("rule"); }
    void use_global_mode() const override { switch_mode("global"); }
    void use_direct_mode() const override { switch_mode("direct"); }
    void toggle_system_proxy() const override { toggles.toggle_system_proxy(wait_); }
    void toggle_tun_mode() const override { toggles.toggle_tun_mode(wait_); }
    void toggle_lightweight_mode() const override;
    void open_configuration_folder() const override { log_if_failed(open_app_dir(shell, wait_)); }
    void open_core_folder() const override { log_if_failed(open_core_dir(shell, wait_)); }
    void open_log_folder() const override { log_if_failed(open_logs_dir(shell, wait_)); }
    void open_application_log() const override { log_if_failed(open_app_log(shell, wait_)); }
    void open_log_of_core() const override {
        log_if_failed(open_core_log(shell, run_state, service_core, wait_));
    }
    void copy_env() const override;
    void close_all_connections() const override;
    void restart_brask_core() const override;
    void restart_application() const override { quit.restart_app(wait_); }
    void exit_application() const override { quit.quit(wait_); }

    void toggle_dashboard() const;
    bool switch_mode(std::string const& name) const;
    void switch_mode_and_notify(std::string const& name) const;
    void toggle_proxy_profile(std::string_view uid) const;
    void show_group(std::string const& name) const;
    void select_node(std::string const& group, std::string const& node) const;
    void reactivate_profiles() const;
    void notify(DesktopNotice const& notice) const { notify_desktop_event(shell, notice); }
    bool has_tray() const {
        return shell.ask([&] { return shell.tray().shown(); }).value_or(true);
    }

    Wait const& wait_;
};

void Action::on_tray_menu_event(std::string_view id, TrayIcon::Payload const& payload) const {
    if (auto const* entry = find_tray_entry(id); entry && entry->action) return (this->*entry->action)();
    if (id.starts_with(profile_item_prefix))
        return toggle_proxy_profile(id.substr(profile_item_prefix.size()));
    if (id.starts_with(group_item_prefix))
        return show_group(std::string(id.substr(group_item_prefix.size())));
    if (id.starts_with(node_item_prefix)) return select_node(payload[0].str(), payload[1].str());
    log_debug(LogCategory::Tray, "Unhandled tray menu event: {}", id);
}

void Action::on_tray_icon_click() const {
    using enum TrayClickAction;
    auto const setting = value_of<&ITolmo::tray_event>(*config.settings.latest());
    auto const action = parse<TrayClickAction>(setting).value_or(Unknown);
    log_debug(LogCategory::Tray, "tray event: {}", name_of(action));
    switch (action) {
        case SystemProxy:
            toggles.toggle_system_proxy(wait_);
            return;
        case TunMode:
            toggles.toggle_tun_mode(wait_);
            return;
        case MainWindow:
            return lightweight.show_window(wait_);
        case TrayMenu:
            return;
        case Unknown:
            return log_warn(LogCategory::Tray, "invalid tray event: {}", setting);
    }
}

void Action::execute(HotkeyFunction function) const {
    using enum HotkeyFunction;
    switch (function) {
        case OpenOrCloseDashboard:
            toggle_dashboard();
            return notify({DesktopNotice::DashboardToggled});
        case BraskModeRule:
            return switch_mode_and_notify("rule");
        case BraskModeGlobal:
            return switch_mode_and_notify("global");
        case BraskModeDirect:
            return switch_mode_and_notify("direct");
        case ToggleSystemProxy:
            if (auto on = toggles.toggle_system_proxy(wait_))
                notify({*on ? DesktopNotice::SystemProxyEnabled : DesktopNotice::SystemProxyDisabled});
            return;
        case ToggleTunMode:
            if (auto on = toggles.toggle_tun_mode(wait_))
                notify({*on ? DesktopNotice::TunModeEnabled : DesktopNotice::TunModeDisabled});
            return;
        case EntryLightweightMode:
            lightweight.entry_lightweight_mode_internal(wait_);
            if (!edits.exist())
                notify({has_tray() ? DesktopNotice::LightweightModeEntered
                                   : DesktopNotice::LightweightModeWithoutTray});
            return;
        case ReactivateProfiles:
            return reactivate_profiles();
        case HotkeyFunction::Quit:
            if (!edits.exist()) notify({DesktopNotice::AppQuit});
            quit.quit(wait_);
            return;
    }
}

void Action::open_dashboard() const {
    log_info(LogCategory::Tray, "托盘菜单点击: 打开窗口");
    lightweight.show_window(wait_);
}

// One step on the event loop: if lightweight mode began between the check and the toggle, the toggle would
// create a window while the mode is on.
void Action::toggle_dashboard() const {
    auto toggle_unless_lightweight = [&] {
        if (lightweight.is_in_lightweight_mode()) return false;
        auto const result = windows.toggle_main_window();
        log_info(LogCategory::Window, "Window toggle result: {}", text_of(result));
        return true;
    };
    if (!shell.ask(toggle_unless_lightweight).value_or(true)) lightweight.exit_lightweight_mode(wait_);
}

void Action::toggle_lightweight_mode() const {
    if (lightweight.is_in_lightweight_mode())
        lightweight.exit_lightweight_mode(wait_);
    else
        lightweight.entry_lightweight_mode_internal(wait_);
}

bool Action::switch_mode(std::string const& name) const {
    log_info(LogCategory::ProxMode, "Switch Proxy Mode To: {}", name);
    bool const is_switched = mode.change_brask_mode(wait_, name).ok();
    if (!is_switched) outages.on_action_failed({DesktopNotice::BraskModeFailed});
    return is_switched;
}

// No notice after a refusal: "Switched to Direct." would mislead the user about where the traffic goes.
void Action::switch_mode_and_notify(std::string const& name) const {
    if (!switch_mode(name)) return;
    notify({DesktopNotice::BraskModeChanged, {{"mode", std::string(translate("tray." + name))}}});
}

void Action::toggle_proxy_profile(std::string_view uid) const {
    auto const switched = profile_switch.switch_profile(wait_, uid);
    if (switched && switched->is_valid()) return;
    log_error(LogCategory::Config, "toggle proxy profile {} failed: {}", uid,
              switched ? switched->text() : switched.failure().message());
    auto const profiles = config.profiles.data();
    auto const profile = profiles->get_item(uid);
    if (!profile) return notify({DesktopNotice::MenuItemMissing});
    outages.on_action_failed(
        {DesktopNotice::ProfileSwitchFailed, {{"name", (*profile)->name.value_or(uid).str()}}});
}

void Action::show_group(std::string const& name) const {
    events.pick_group(name);
    lightweight.show_window(wait_);
}

void Action::select_node(std::string const& group, std::string const& node) const {
    auto const switched = node_choice.choose(wait_, group, node, false);
    if (switched) return;
    log_error(LogCategory::Tray, "Failed to switch proxy: {}", switched.failure().full());
    DesktopNotice notice{DesktopNotice::NodeSwitchFailed, {{"name", node}}};
    // A page that is shown tells why there is no core, but nothing of a choice that it didn't make.
    if (run_state.snapshot_run_state().core_is_ready()) return notify(notice);
    outages.on_action_failed(std::move(notice));
}

void Action::close_all_connections() const {
    if (auto closed = core.close_all_connections(wait_); !closed)
        log_error(LogCategory::Tray, "Failed to close all connections from tray: {}",
                  closed.failure().message());
}

void Action::copy_env() const {
    if (auto copied = copy_brask_env(config, core, shell, wait_); !copied)
        log_error(LogCategory::Tray, "Failed to copy proxy environment variables from tray: {}",
                  copied.failure().full());
}

void Action::restart_brask_core() const {
    auto const restarted = core_control.restart_core_after_change(wait_, "the user wants it");
    if (restarted) return events.announce_refresh(TolmoEvent::RefreshBrask);
    events.post_notice(NoticeStatus::SetConfigError, restarted.failure());
    log_error(LogCategory::Core, "restart core failed: {}", restarted.failure().full());
    outages.on_action_failed({DesktopNotice::CoreRestartFailed});
}

void Action::reactivate_profiles() const {
    auto change = config.begin_change(wait_);
    auto const outcome = change ? changes.update_config_after(change.take(), wait_) : change.failure();
    if (outcome && outcome->is_valid()) {
        events.announce_refresh(TolmoEvent::RefreshBrask);
        return notify({DesktopNotice::ProfilesReactivated});
    }
    auto const failure = outcome ? outcome->failure() : outcome.failure();
    auto const& problem = failure.message();
    if (outcome)
        log_warn(LogCategory::Hotkey, "Hotkey profile reactivation failed validation: {}", problem);
    else
        log_error(LogCategory::Hotkey, "Failed to reactivate subscriptions via hotkey: {}", problem);
    events.post_notice(NoticeStatus::ReactivateProfilesError, problem, fault_of(failure));
    auto const profiles = config.profiles.data();
    if (auto const* profile = profiles->current_item())
        outages.on_action_failed(
            {DesktopNotice::ProfileSwitchFailed, {{"name", profile->name.value_or("").str()}}});
}

}  // namespace

void DesktopActions::on_menu_item(Text id, TrayIcon::Payload payload) {
    if (id.empty()) return;
    tasks_.run([=, this](Wait const& wait) { Action(needs_, wait).on_tray_menu_event(id, payload); });
}

void DesktopActions::on_missing_menu_item() {
    notify_desktop_event(needs_.shell, {DesktopNotice::MenuItemMissing});
}

void DesktopActions::on_tray_click() {
    if (!icon_clicks_.admit()) return log_debug(LogCategory::Tray, "tray click rate limited");
    tasks_.run([this](Wait const& wait) { Action(needs_, wait).on_tray_icon_click(); });
}

void DesktopActions::on_hotkey(HotkeyFunction function) {
    tasks_.run([=, this](Wait const& wait) { Action(needs_, wait).execute(function); });
}

void DesktopActions::on_notification_click() {
    tasks_.run([this](Wait const& wait) { needs_.lightweight.show_window(wait); });
}

}  // namespace tolmo
