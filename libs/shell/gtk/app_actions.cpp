/*
 * Offers a "quit" action at an object path on D-Bus and writes that path and the bus name on X11
 * windows. export_on() and link() share `path`, so the two agree.
 */
#include "shell/gtk/app_actions.h"

#include <gdk/gdkx.h>

namespace tolmo {

namespace {
constexpr char path[] = "/Application";
}

void AppActions::export_on(GDBusConnection* connection) {
    auto activated = [](GSimpleAction*, GVariant*, gpointer self) {
        static_cast<AppActions*>(self)->quit_();
    };
    auto* quit = g_simple_action_new("quit", nullptr);
    g_signal_connect(quit, "activate", G_CALLBACK(+activated), this);
    group_ = g_simple_action_group_new();
    g_action_map_add_action(G_ACTION_MAP(group_), G_ACTION(quit));
    // The group holds its own reference by now; the destructor releases the group.
    g_object_unref(quit);
    g_dbus_connection_export_action_group(connection, path, G_ACTION_GROUP(group_), nullptr);
}

void AppActions::link(GdkWindow* window, std::string const& bus_name) {
    if (!GDK_IS_X11_WINDOW(window) || bus_name.empty()) return;
    gdk_x11_window_set_utf8_property(window, "_GTK_UNIQUE_BUS_NAME", bus_name.c_str());
    gdk_x11_window_set_utf8_property(window, "_GTK_APPLICATION_OBJECT_PATH", path);
}

}  // namespace tolmo
