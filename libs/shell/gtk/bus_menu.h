// The tray's menu as a panel reads it: the interface com.canonical.dbusmenu. Only used on the bus's thread.
//
// The panel knows items by numbers. An item keeps its number as long as its submenu holds its id, and no
// number is used twice: a click on a menu that has changed meanwhile is refused, and never picks another item.
// The panel is told only what changed, since rebuilding a large menu takes it seconds.
#pragma once

#include <span>
#include <unordered_map>

#include "shell/desktop.h"
#include "shell/gtk/session_bus.h"

namespace tolmo {

class BusMenu {
public:
    BusMenu(bool for_gnome, std::function<void(TrayIcon::Item const&)> picked, std::function<void()> opens)
        : for_gnome_(for_gnome), picked_(std::move(picked)), opens_(std::move(opens)) {}

    static constexpr char const* path(bool for_gnome) { return for_gnome ? "/GnomeMenu" : "/MenuBar"; }

    void export_on(GDBusConnection* connection);
    void replace(std::vector<TrayIcon::Item> items);

private:
    struct Entry {
        TrayIcon::Item item;  // without its items
        std::vector<int> children;
    };
    using Names = std::span<std::string const>;  // of properties; none means all
    struct Changes {
        std::vector<int> items;     // whose properties changed
        std::vector<int> submenus;  // whose children changed
    };

    void update_children(int parent, std::vector<TrayIcon::Item> items, bool is_known, Changes& changes);
    void forget(int number);
    void announce(Changes const& changes);

    Result<GVariant*> answer(std::string_view method, GVariant* arguments);
    Result<GVariant*> get_layout(GVariant* arguments);
    Result<GVariant*> get_group_properties(GVariant* arguments);
    Result<GVariant*> get_property(GVariant* arguments);
    Result<GVariant*> event(GVariant* arguments);
    Result<GVariant*> event_group(GVariant* arguments);
    Result<GVariant*> about_to_show(GVariant* arguments);
    Result<GVariant*> about_to_show_group(GVariant* arguments);

    Result<Entry const*> find(int number) const;
    Result<> handle_event(GVariant* event) const;
    GVariant* layout(int number, int depth, Names names) const;

    static constexpr int root = 0;

    bool const for_gnome_;
    std::function<void(TrayIcon::Item const&)> const picked_;
    std::function<void()> const opens_;
    GDBusConnection* connection_ = nullptr;
    std::unordered_map<int, Entry> entries_{{root, {.item = {.kind = TrayIcon::Item::Kind::Submenu}}}};
    int last_number_ = root;
    guint32 revision_ = 1;
};

}  // namespace tolmo
