// Desktop notifications, through org.freedesktop.Notifications. A click on one is told.
#pragma once

#include <filesystem>
#include <set>

#include "shell/gtk/click_events.h"
#include "shell/gtk/session_bus.h"

namespace tolmo {

class Notifications {
public:
    // `icon` is a picture of the sender, which the desktop reads by itself.
    Notifications(std::string sender, std::filesystem::path const& icon, ClickEvents events);

    // From any thread; returns at once. Without a notification daemon nothing is shown. The object must outlive the bus.
    void send(SessionBus& bus, std::string title, std::string body);

private:
    void follow_clicks(GDBusConnection* connection);
    void on_signal(std::string_view name, GVariant* arguments);

    std::string const sender_, icon_;
    ClickEvents const events_;
    // The rest is only used on the bus's thread.
    bool follows_clicks_ = false;
    std::set<guint32> shown_;  // ours, since the daemon tells of every program's
};

}  // namespace tolmo
