/*
 * Asks the desktop's notification daemon to show a message, and tells `events_` when the user
 * clicks it. `send` only posts the work to the bus's thread, where the daemon's answer later
 * brings an id that goes into `shown_`. Signals count only for ids found there, and an id stays
 * until its notification is closed.
 */
#include "shell/gtk/notifications.h"

#include <utility>

#include "shell/gtk/bus_text.h"
#include "shell/gtk/owned_variant.h"

namespace tolmo {

namespace {
constexpr char service[] = "org.freedesktop.Notifications";
constexpr char path[] = "/org/freedesktop/Notifications";

// Unlike the path, the address is valid UTF-8 in any case.
std::string file_address(std::filesystem::path const& file) {
    // GLib gives null for a path that isn't absolute, and the address is then empty.
    std::unique_ptr<char, decltype(&g_free)> const address(g_filename_to_uri(file.c_str(), nullptr, nullptr),
                                                           g_free);
    return address ? address.get() : "";
}
}  // namespace

Notifications::Notifications(std::string sender, std::filesystem::path const& icon, ClickEvents events)
    : sender_(std::move(sender)), icon_(file_address(icon)), events_(std::move(events)) {}

void Notifications::send(SessionBus& bus, std::string title, std::string body) {
    // Title and body are captured by copy, since the work may run after `send` has returned.
    bus.post([=, this](GDBusConnection* connection) {
        constexpr guint32 replaces_none = 0;
        constexpr gint32 usual_time = -1;
        constexpr long longest_body = 300;
        // A click on the notification itself.
        char const* const actions[] = {"default", sender_.c_str(), nullptr};
        // Some desktops, such as GNOME 43, don't show the name that comes with a notification. Those that do, show it twice.
        auto const headline = sender_ + ": " + title;
        // The new value copies the strings, so the temporaries may end with this statement. It is
        // floating, and the call below takes it over.
        auto* arguments =
            g_variant_new("(susss^asa{sv}i)", sender_.c_str(), replaces_none, icon_.c_str(),
                          display_line(headline).c_str(), markup_lines(body, longest_body).c_str(), actions,
                          /* hints */ nullptr, usual_time);
        auto shown = [](GObject* connection, GAsyncResult* result, gpointer self) {
            OwnedVariant const answer(
                g_dbus_connection_call_finish(G_DBUS_CONNECTION(connection), result, nullptr));
            guint32 id = 0;
            // An error, such as a missing daemon, leaves no id to follow.
            if (!answer) return;
            g_variant_get(answer.get(), "(u)", &id);
            static_cast<Notifications*>(self)->shown_.insert(id);
        };
        // Only the first notification subscribes, and ahead of its own call, so that a click on it
        // isn't missed.
        if (!std::exchange(follows_clicks_, true)) follow_clicks(connection);
        g_dbus_connection_call(connection, service, path, service, "Notify", arguments, G_VARIANT_TYPE("(u)"),
                               G_DBUS_CALL_FLAGS_NONE, -1, nullptr, shown, this);
    });
}

void Notifications::follow_clicks(GDBusConnection* connection) {
    auto told = [](GDBusConnection*, char const*, char const*, char const*, char const* name,
                   GVariant* arguments,
                   gpointer self) { static_cast<Notifications*>(self)->on_signal(name, arguments); };
    g_dbus_connection_signal_subscribe(connection, service, service, nullptr, path, nullptr,
                                       G_DBUS_SIGNAL_FLAGS_NONE, told, this, nullptr);
}

void Notifications::on_signal(std::string_view name, GVariant* arguments) {
    guint32 id = 0;
    char const* text = nullptr;  // the action, or the token
    // The type decides what is read: (uu) holds an id and a number that is skipped, (us) an id and
    // a text. Any other leaves the id at 0. `text` is borrowed from `arguments` and lasts no
    // longer than they do.
    if (g_variant_is_of_type(arguments, G_VARIANT_TYPE("(uu)")))
        g_variant_get(arguments, "(uu)", &id, nullptr);
    if (g_variant_is_of_type(arguments, G_VARIANT_TYPE("(us)")))
        g_variant_get(arguments, "(u&s)", &id, &text);
    if (!shown_.contains(id)) return;
    if (name == "ActivationToken" && text) events_.activation(text);
    if (name == "ActionInvoked") events_.clicked();
    if (name == "NotificationClosed") shown_.erase(id);
}

}  // namespace tolmo
