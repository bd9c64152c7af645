/*
 * Carries calls from the program to the bus's thread, and clicks from there back to the shell
 * through tell_later(). create() has to come first, since the other changes go through change(),
 * which refuses them without an icon. The usual menu and GNOME's are separate objects at separate
 * paths, and are filled together.
 */
#include "shell/gtk/bus_tray.h"

#include "shell/gtk/gtk_shell.h"

namespace tolmo {

namespace {
BusMenu make_menu(bool for_gnome, GtkShell& shell) {
    return BusMenu(
        for_gnome,
        {.picked =
             [&shell](TrayIcon::Item const& item) {
                 // Copies the item, as the event is told later and the reference is only good for
                 // this call.
                 shell.tell_later(
                     [item](ShellEvents& events) { events.on_menu_item(item.id, item.payload); });
             },
         .picked_missing =
             [&shell] { shell.tell_later([](ShellEvents& events) { events.on_missing_menu_item(); }); },
         .opens = [&shell] { shell.tell_later([](ShellEvents& events) { events.on_menu_open(); }); }});
}
}  // namespace

BusTray::BusTray(GtkShell& shell)
    : item_(shell.settings().tray_id, shell.settings().title,
            {.clicked = [&shell] { shell.tell_later([](ShellEvents& events) { events.on_tray_click(); }); },
             .activation = [&shell](std::string token) { shell.accept_activation(std::move(token)); }}),
      menu_(make_menu(false, shell)),
      gnome_menu_(make_menu(true, shell)) {}

Result<> BusTray::create(Icon icon) {
    // Set at once on the caller's thread, so that changes are accepted even before the bus's
    // thread has got to the work posted here.
    if (std::exchange(exists_, true)) return fail("there is a tray icon already");
    bus_.post([this, icon = std::move(icon)](GDBusConnection* connection) mutable {
        item_.set_icon(std::move(icon));
        menu_.export_on(connection);
        gnome_menu_.export_on(connection);
    });
    return {};
}

Result<> BusTray::change(std::move_only_function<void(GDBusConnection*)> on_bus_thread) {
    if (!exists_) return fail("there is no tray icon");
    bus_.post(std::move(on_bus_thread));
    return {};
}

Result<> BusTray::set_icon(Icon icon) {
    return change(
        [this, icon = std::move(icon)](GDBusConnection*) mutable { item_.set_icon(std::move(icon)); });
}

Result<> BusTray::set_tooltip(std::string text) {
    return change([this, text = std::move(text)](GDBusConnection*) { item_.set_tooltip(text); });
}

// The icon appears with its first menu: GNOME's panel never opens one that was empty at first.
Result<> BusTray::set_menu(std::vector<Item> menu, std::vector<Item> for_gnome) {
    return change([this, menu = std::move(menu),
                   for_gnome = std::move(for_gnome)](GDBusConnection* connection) mutable {
        // Both menus are filled before the item is exported, so a panel that reads them at once
        // finds the entries. This runs for each new menu, not just the first.
        menu_.replace(std::move(menu));
        gnome_menu_.replace(std::move(for_gnome));
        item_.export_on(connection);
    });
}

Result<> BusTray::open_menu_on_click(bool on) {
    return change([this, on](GDBusConnection*) { item_.set_is_menu(on); });
}

}  // namespace tolmo
