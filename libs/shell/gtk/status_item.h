// The tray icon as a panel sees it: the interface org.kde.StatusNotifierItem. Only used on the bus's thread,
// except for `is_registered`.
//
// The distribution's indicator library offers no left click, no tooltip and no icon from pixels.
#pragma once

#include <atomic>

#include "shell/desktop.h"
#include "shell/gtk/click_events.h"
#include "shell/gtk/session_bus.h"

namespace tolmo {

class StatusItem {
public:
    StatusItem(std::string id, std::string title, ClickEvents events)
        : id_(std::move(id)), title_(std::move(title)), events_(std::move(events)) {}
    ~StatusItem();

    // From now on it registers with every panel that is there or comes later. A second call does nothing.
    void export_on(GDBusConnection* connection);
    bool is_registered() const { return registered_; }

    void set_icon(TrayIcon::Icon icon);
    void set_tooltip(std::string text);
    void set_is_menu(bool on);

private:
    void meet_panel(char const* owner);
    void register_with_watcher();
    void answer(std::string_view method, GVariant* arguments, GDBusMethodInvocation* invocation) const;
    GVariant* property(std::string_view name) const;
    void emit(char const* signal) const;

    std::string const id_, title_;
    ClickEvents const events_;
    GDBusConnection* connection_ = nullptr;
    guint watch_ = 0;
    std::string panel_;  // its name on the bus
    bool is_gnome_ = false;
    std::atomic<bool> registered_ = false;
    TrayIcon::Icon icon_;
    std::string tooltip_;
    bool is_menu_ = false;
};

}  // namespace tolmo
