// What GNOME's menu for the program can do besides closing its windows: "Quit". Without it that menu only asks the
// windows to close, which leaves the program running.
#pragma once

#include "shell/gtk/session_bus.h"

struct _GdkWindow;

namespace tolmo {

class AppActions {
public:
    // `quit` is called on the bus's thread.
    explicit AppActions(std::function<void()> quit) : quit_(std::move(quit)) {}
    ~AppActions() { g_clear_object(&group_); }

    // On the bus's thread.
    void export_on(GDBusConnection* connection);

    // Tells the desktop where a window's actions are. It looks once, when the window appears.
    static void link(_GdkWindow* window, std::string const& bus_name);

private:
    std::function<void()> const quit_;
    GSimpleActionGroup* group_ = nullptr;
};

}  // namespace tolmo
