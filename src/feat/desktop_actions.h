// What the tray's menu, a click on its icon or on a notification, and the hotkeys do. Each event starts a task and returns at once.
// An action reports its own failures; only hotkeys confirm what they did with a desktop notification.
//
//     actions.on_menu_item("tray_rule_mode", {});
#pragma once

#include "base/rate_limit.h"
#include "base/threads.h"
#include "core/hotkey_setting.h"
#include "shell/desktop.h"

namespace tolmo {

class BraskMode;
class Changes;
class Config;
class CoreControl;
class Lightweight;
class NodeChoice;
class OutageNotices;
class PageEvents;
class ProfileSwitch;
class Quit;
class RunState;
class ServiceCore;
class Shell;
class Toggles;
class UnsavedEdits;
class WindowManager;
namespace corelink {
class Mihomo;
}

class DesktopActions {
public:
    struct Needs {
        Shell& shell;
        Config& config;
        PageEvents& events;
        corelink::Mihomo& core;
        RunState& run_state;
        WindowManager& windows;
        UnsavedEdits& edits;
        ServiceCore& service_core;
        Lightweight& lightweight;
        Changes& changes;
        CoreControl& core_control;
        BraskMode& mode;
        NodeChoice& node_choice;
        ProfileSwitch& profile_switch;
        Toggles& toggles;
        Quit& quit;
        OutageNotices& outages;
        ThreadPool& pool;
    };
    explicit DesktopActions(Needs needs) : needs_(needs), tasks_(needs.pool) {}

    void on_menu_item(Text id, TrayIcon::Payload payload);
    void on_missing_menu_item();
    void on_tray_click();  // a double click acts once
    void on_hotkey(HotkeyFunction function);
    void on_notification_click();

private:
    Needs const needs_;
    RateLimit icon_clicks_{std::chrono::milliseconds(300)};
    Tasks tasks_;
};

}  // namespace tolmo
