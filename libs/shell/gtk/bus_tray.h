// The tray icon of a real desktop. It hands every change to the thread of its session bus, and so succeeds
// without a panel and without a bus.
#pragma once

#include "shell/gtk/bus_menu.h"
#include "shell/gtk/status_item.h"

namespace tolmo {

class GtkShell;

class BusTray final : public TrayIcon {
public:
    explicit BusTray(GtkShell& shell);

    bool exists() const override { return exists_; }
    bool shown() const override { return item_.is_registered(); }
    Result<> create(Icon icon) override;
    Result<> set_icon(Icon icon) override;
    Result<> set_tooltip(std::string text) override;
    Result<> set_menu(std::vector<Item> menu, std::vector<Item> for_gnome) override;
    Result<> open_menu_on_click(bool on) override;

    SessionBus& bus() { return bus_; }

private:
    Result<> change(std::move_only_function<void(GDBusConnection*)> on_bus_thread);

    bool exists_ = false;
    StatusItem item_;
    BusMenu menu_, gnome_menu_;
    SessionBus bus_;
};

}  // namespace tolmo
