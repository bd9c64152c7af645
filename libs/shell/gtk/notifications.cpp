#include "shell/gtk/notifications.h"

#include "shell/gtk/bus_text.h"

namespace tolmo {

void send_notification(SessionBus& bus, std::string sender, std::string title, std::string body) {
    bus.post([=](GDBusConnection* connection) {
        constexpr char service[] = "org.freedesktop.Notifications";
        constexpr guint32 replaces_none = 0;
        constexpr gint32 usual_time = -1;
        auto* arguments = g_variant_new("(susssasa{sv}i)", sender.c_str(), replaces_none, /* icon */ "",
                                        display_line(title).c_str(), markup_lines(body).c_str(),
                                        /* actions */ nullptr, /* hints */ nullptr, usual_time);
        g_dbus_connection_call(connection, service, "/org/freedesktop/Notifications", service, "Notify",
                               arguments, nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr, nullptr);
    });
}

}  // namespace tolmo
