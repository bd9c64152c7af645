/*
 * Shows an icon in desktop panels over D-Bus and registers it again whenever a new panel appears.
 * Exporting publishes the object and watches the watcher's bus name; an owner appearing starts a
 * chain of two asynchronous calls, first to learn whether the panel is GNOME's, then to register.
 * After that panels pull the state through `property()` and report clicks through `answer()`. The
 * setters store a value and emit a signal, upon which panels read again.
 */
#include "shell/gtk/status_item.h"

#include <algorithm>

#include <gdk-pixbuf/gdk-pixbuf.h>

#include "shell/gtk/bus_menu.h"
#include "shell/gtk/bus_text.h"
#include "shell/gtk/owned_variant.h"

namespace tolmo {

namespace {

constexpr char watcher[] = "org.kde.StatusNotifierWatcher";
constexpr char path[] = "/StatusNotifierItem";
constexpr char interface[] = "org.kde.StatusNotifierItem";
constexpr char description[] = R"xml(<node><interface name="org.kde.StatusNotifierItem">
    <property name="Category" type="s" access="read"/>
    <property name="Id" type="s" access="read"/>
    <property name="Title" type="s" access="read"/>
    <property name="Status" type="s" access="read"/>
    <property name="IconName" type="s" access="read"/>
    <property name="IconPixmap" type="a(iiay)" access="read"/>
    <property name="ToolTip" type="(sa(iiay)ss)" access="read"/>
    <property name="ItemIsMenu" type="b" access="read"/>
    <property name="Menu" type="o" access="read"/>
    <method name="Activate"><arg name="x" type="i"/><arg name="y" type="i"/></method>
    <method name="SecondaryActivate"><arg name="x" type="i"/><arg name="y" type="i"/></method>
    <method name="Scroll"><arg name="delta" type="i"/><arg name="orientation" type="s"/></method>
    <method name="ProvideXdgActivationToken"><arg name="token" type="s"/></method>
    <signal name="NewIcon"/>
    <signal name="NewToolTip"/>
</interface></node>)xml";

// As "a(iiay)": one picture in big-endian ARGB. Panels fetch it again with every change of the tooltip, so a
// user's large picture is scaled down.
GVariant* pixmaps_of(TrayIcon::Icon const& icon) {
    constexpr int largest = 128;
    auto const [width, height] = icon.size;
    // Counting `largest` among the sides keeps small pictures at their size: 16 by 16 gives 16 *
    // 128 / 128 = 16. A picture of 256 by 64 becomes 128 by 32. One of 512 by 2 would get a height
    // of 0, so a side is at least 1.
    auto fitted = [longest = std::max({width, height, largest})](int side) {
        return std::max(1, side * largest / longest);
    };
    // The pixbuf only borrows the pixels, so `icon` must outlive it, and `rgba` must hold width *
    // height * 4 bytes without gaps between rows.
    auto* whole =
        gdk_pixbuf_new_from_data(reinterpret_cast<guchar const*>(icon.rgba.data()), GDK_COLORSPACE_RGB, true,
                                 8, width, height, width * 4, nullptr, nullptr);
    auto* scaled = gdk_pixbuf_scale_simple(whole, fitted(width), fitted(height), GDK_INTERP_BILINEAR);
    // With four bytes to a pixel the rows need no padding, so the buffer can be walked as one run
    // of pixels.
    std::span pixels(gdk_pixbuf_get_pixels(scaled), gdk_pixbuf_get_byte_length(scaled));
    // Moves the last byte of each pixel to the front: 11 22 33 FF in RGBA becomes FF 11 22 33 in
    // ARGB.
    for (auto pixel = pixels.begin(); pixel != pixels.end(); pixel += 4)
        std::rotate(pixel, pixel + 3, pixel + 4);
    // The array copies the bytes, so the pixbufs can be released below. The new variants are
    // floating, and each container takes over what is put into it.
    auto* bytes = g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, pixels.data(), pixels.size(), 1);
    auto* pixmap = g_variant_new("(ii@ay)", fitted(width), fitted(height), bytes);
    g_object_unref(scaled);
    g_object_unref(whole);
    return g_variant_new_array(nullptr, &pixmap, 1);
}

// The first line is the title.
GVariant* tooltip_of(std::string_view text) {
    // "Mail\n3 new" gives the title "Mail" and the body "3 new"; further line breaks stay in the
    // body. Without a line break `end` is `npos`, and the whole text is the title.
    auto const end = text.find('\n');
    auto const body = end == text.npos ? "" : text.substr(end + 1);
    return g_variant_new("(sa(iiay)ss)", /* icon */ "", /* pixmaps */ nullptr,
                         markup_lines(text.substr(0, end)).c_str(), markup_lines(body).c_str());
}

}  // namespace

StatusItem::~StatusItem() {
    // Watch ids are above zero, so zero means that the item was never exported.
    if (watch_) g_bus_unwatch_name(watch_);
}

void StatusItem::export_on(GDBusConnection* connection) {
    if (connection_) return;
    auto call = [](GDBusConnection*, char const*, char const*, char const*, char const* method,
                   GVariant* arguments, GDBusMethodInvocation* invocation,
                   gpointer self) { static_cast<StatusItem*>(self)->answer(method, arguments, invocation); };
    auto get = [](GDBusConnection*, char const*, char const*, char const*, char const* name, GError**,
                  gpointer self) { return static_cast<StatusItem*>(self)->property(name); };
    connection_ = connection;
    // The object is exported before the watch begins, because a panel may read its properties as
    // soon as it hears of the item.
    export_object(connection, path, description, {.method_call = call, .get_property = get}, this);

    auto appeared = [](GDBusConnection*, char const*, char const* owner, gpointer self) {
        static_cast<StatusItem*>(self)->meet_panel(owner);
    };
    auto vanished = [](GDBusConnection*, char const*, gpointer self) {
        static_cast<StatusItem*>(self)->registered_ = false;
    };
    // GDBus reports the current situation first and then each change: `appeared` if the name has
    // an owner, else `vanished`. So a panel that restarts gets a new registration.
    watch_ = g_bus_watch_name_on_connection(connection, watcher, G_BUS_NAME_WATCHER_FLAGS_NONE, appeared,
                                            vanished, this, nullptr);
}

// GNOME's panel is an extension, so it speaks through the shell's own connection. The desktop's name doesn't tell: Budgie,
// too, calls itself "GNOME", but has a panel of its own.
void StatusItem::meet_panel(char const* owner) {
    // Two names with the same owner belong to one connection. If the watcher is owned by :1.20 and
    // org.gnome.Shell is too, the panel is GNOME's.
    auto answered = [](GObject* connection, GAsyncResult* result, gpointer data) {
        OwnedVariant const answer(
            g_dbus_connection_call_finish(G_DBUS_CONNECTION(connection), result, nullptr));
        char const* shell = "";  // none: the desktop is another
        // "&s" borrows the string from `answer`, which has to live until the comparison is done.
        if (answer) g_variant_get(answer.get(), "(&s)", &shell);
        auto* self = static_cast<StatusItem*>(data);
        self->is_gnome_ = self->panel_ == shell;
        // Only now, since the path given for the Menu property depends on `is_gnome_`, and the
        // panel may ask for it once the item is registered.
        self->register_with_watcher();
    };
    // Copied because `owner` need not outlast this callback, while the reply comes later.
    panel_ = owner;
    g_dbus_connection_call(connection_, "org.freedesktop.DBus", "/org/freedesktop/DBus",
                           "org.freedesktop.DBus", "GetNameOwner", g_variant_new("(s)", "org.gnome.Shell"),
                           G_VARIANT_TYPE("(s)"), G_DBUS_CALL_FLAGS_NONE, -1, nullptr, answered, this);
}

void StatusItem::register_with_watcher() {
    auto answered = [](GObject* connection, GAsyncResult* result, gpointer self) {
        OwnedVariant answer(g_dbus_connection_call_finish(G_DBUS_CONNECTION(connection), result, nullptr));
        static_cast<StatusItem*>(self)->registered_ = answer != nullptr;
    };
    // Registers under the connection's unique name; the panel finds the object there at the
    // interface's usual path. The call doesn't start a watcher that isn't running, and an error
    // reply leaves `registered_` false.
    g_dbus_connection_call(connection_, watcher, "/StatusNotifierWatcher", watcher,
                           "RegisterStatusNotifierItem",
                           g_variant_new("(s)", g_dbus_connection_get_unique_name(connection_)), nullptr,
                           G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, nullptr, answered, this);
}

void StatusItem::answer(std::string_view method, GVariant* arguments,
                        GDBusMethodInvocation* invocation) const {
    // Panels that don't read ItemIsMenu open the menu when Activate is refused.
    if (method == "Activate" && is_menu_)
        return g_dbus_method_invocation_return_error_literal(
            invocation, G_DBUS_ERROR, G_DBUS_ERROR_UNKNOWN_METHOD, "the icon only has a menu");
    // Each invocation must be answered exactly once: the refusal above returns early, and all else
    // reaches the empty reply at the end. SecondaryActivate and Scroll are thus accepted without
    // effect.
    if (method == "Activate") events_.clicked();
    if (method == "ProvideXdgActivationToken") {
        char const* token = nullptr;
        g_variant_get(arguments, "(&s)", &token);
        events_.activation(token);
    }
    g_dbus_method_invocation_return_value(invocation, nullptr);
}

GVariant* StatusItem::property(std::string_view name) const {
    if (name == "Category") return g_variant_new_string("ApplicationStatus");
    if (name == "Id") return g_variant_new_string(id_.c_str());
    if (name == "Title") return g_variant_new_string(title_.c_str());
    if (name == "Status") return g_variant_new_string("Active");
    if (name == "IconPixmap") return pixmaps_of(icon_);
    if (name == "ToolTip") return tooltip_of(tooltip_);
    if (name == "ItemIsMenu") return g_variant_new_boolean(is_menu_);
    if (name == "Menu") return g_variant_new_object_path(BusMenu::path(is_gnome_));
    // Of the declared properties only IconName gets here, as GDBus refuses names that the
    // description lacks. The picture itself goes out as IconPixmap.
    return g_variant_new_string("");
}

void StatusItem::set_icon(TrayIcon::Icon icon) {
    // The height needs no comparison: at four bytes a pixel, equal width and equally many bytes
    // mean equal height. The width does: 8 by 2 and 4 by 4 both take 64 bytes.
    bool const changed = icon.size.width != icon_.size.width || icon.rgba != icon_.rgba;
    icon_ = std::move(icon);
    if (changed) emit("NewIcon");
}

void StatusItem::set_tooltip(std::string text) {
    // An unchanged text sends no signal, which spares panels from fetching the picture again.
    if (text == tooltip_) return;
    tooltip_ = std::move(text);
    emit("NewToolTip");
}

// The interface has no signal for this property. Panels read all properties again after any signal.
void StatusItem::set_is_menu(bool on) {
    if (std::exchange(is_menu_, on) != on) emit("NewIcon");
}

// Before the export there is nobody to tell; the setters have stored the values, and a panel reads
// them when it meets the item.
void StatusItem::emit(char const* signal) const {
    if (connection_)
        g_dbus_connection_emit_signal(connection_, nullptr, path, interface, signal, nullptr, nullptr);
}

}  // namespace tolmo
