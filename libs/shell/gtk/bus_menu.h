// The tray's menu as a panel reads it: the interface com.canonical.dbusmenu. Only used on the bus's thread.
//
// The panel knows items by numbers. An item keeps its number as long as its submenu holds its id, and no
// number is used twice: a click on an item that has gone meanwhile never picks another one, and the program is told.
// The panel is told only what changed, since rebuilding a large menu takes it seconds.
//
// Plasma and LXQt fetch each submenu by itself, and only when it opens. To fill one that is shown, they measure all its
// items anew after each, and stand still for up to a minute. So while the menu is open, they are told to fetch one
// submenu after the other beforehand. What changes in a long one that is shown follows once that is closed.
#pragma once

#include <optional>
#include <span>
#include <unordered_map>

#include "shell/desktop.h"
#include "shell/gtk/session_bus.h"

namespace tolmo {

class BusMenu {
public:
    struct Events {
        std::function<void(TrayIcon::Item const&)> picked;
        std::function<void()> picked_missing;  // an item that the menu no longer has
        std::function<void()> opens;
    };
    BusMenu(bool for_gnome, Events events) : for_gnome_(for_gnome), events_(std::move(events)) {}

    static constexpr char const* path(bool for_gnome) { return for_gnome ? "/GnomeMenu" : "/MenuBar"; }

    void export_on(GDBusConnection* connection);
    void replace(std::vector<TrayIcon::Item> items);

private:
    struct Entry {
        TrayIcon::Item item;  // without its items
        int parent = 0;
        std::vector<int> children;
        // Of a submenu, what a panel that fetches each by itself has of it.
        enum class Copy : std::uint8_t { Absent, Outdated, Current } copy = Copy::Absent;
        bool is_shown = false;

        bool is_slow_to_fill() const;
    };
    using Names = std::span<std::string const>;  // of properties; none means all
    struct Changes {
        std::vector<int> items;     // whose properties changed
        std::vector<int> submenus;  // whose children changed
    };

    void update_children(int parent, std::vector<TrayIcon::Item> items, bool is_known, Changes& changes);
    void forget(int number);
    void announce(Changes changes);
    void emit(char const* signal, GVariant* arguments) const;
    void postpone(Changes& changes);
    void request_next_fetch();
    std::optional<int> find_outdated(int number) const;

    Result<GVariant*> answer(std::string_view method, GVariant* arguments);
    Result<GVariant*> get_layout(GVariant* arguments);
    Result<GVariant*> get_group_properties(GVariant* arguments);
    Result<GVariant*> get_property(GVariant* arguments);
    Result<GVariant*> event(GVariant* arguments);
    Result<GVariant*> event_group(GVariant* arguments);
    Result<GVariant*> about_to_show(GVariant* arguments);
    Result<GVariant*> about_to_show_group(GVariant* arguments);

    Result<Entry*> find(int number);
    Result<> handle_event(GVariant* event);
    void on_show(int number);
    Result<std::size_t> on_submenu_fetched(int number);
    GVariant* layout(int number, int depth, Names names, std::size_t most_children = SIZE_MAX) const;

    static constexpr int root = 0;

    bool const for_gnome_;
    Events const events_;
    GDBusConnection* connection_ = nullptr;
    std::unordered_map<int, Entry> entries_{{root, {.item = {.kind = TrayIcon::Item::Kind::Submenu}}}};
    int last_number_ = root;
    guint32 revision_ = 1;
    std::string caller_, panel_;  // names on the bus: of the current call, and of the latest to fetch the top
    bool fetches_by_submenu_ = false;
};

}  // namespace tolmo
