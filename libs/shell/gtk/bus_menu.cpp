/*
 * Serves a tray menu on D-Bus and keeps a panel's copy of it up to date. replace() merges a new
 * tree into entries_, where an item keeps its number, and announce() turns the differences into
 * signals. The panel's calls come in through answer(), which hands them to the method for each
 * name: they fetch layouts and properties, and report clicks, openings and closings. A fetch with
 * depth 1 sets fetches_by_submenu_; from then on changed submenus are announced one at a time,
 * guided by the `copy` and `is_shown` of their entries.
 */
#include "shell/gtk/bus_menu.h"

#include <algorithm>
#include <map>
#include <ranges>

#include "shell/gtk/bus_text.h"
#include "shell/gtk/owned_variant.h"
#include "shell/shortcut.h"

namespace tolmo {

namespace {

using Item = TrayIcon::Item;

// So many items a panel adds or changes without standing still, also in a submenu that it shows.
constexpr std::size_t most_at_once = 20;

constexpr char interface[] = "com.canonical.dbusmenu";
constexpr char description[] = R"xml(<node><interface name="com.canonical.dbusmenu">
    <property name="Version" type="u" access="read"/>
    <property name="Status" type="s" access="read"/>
    <property name="TextDirection" type="s" access="read"/>
    <method name="GetLayout">
        <arg name="parentId" type="i"/><arg name="recursionDepth" type="i"/><arg name="propertyNames" type="as"/>
        <arg name="revision" type="u" direction="out"/><arg name="layout" type="(ia{sv}av)" direction="out"/>
    </method>
    <method name="GetGroupProperties">
        <arg name="ids" type="ai"/><arg name="propertyNames" type="as"/>
        <arg name="properties" type="a(ia{sv})" direction="out"/>
    </method>
    <method name="GetProperty">
        <arg name="id" type="i"/><arg name="name" type="s"/><arg name="value" type="v" direction="out"/>
    </method>
    <method name="Event">
        <arg name="id" type="i"/><arg name="eventId" type="s"/><arg name="data" type="v"/>
        <arg name="timestamp" type="u"/>
    </method>
    <method name="EventGroup">
        <arg name="events" type="a(isvu)"/><arg name="idErrors" type="ai" direction="out"/>
    </method>
    <method name="AboutToShow">
        <arg name="id" type="i"/><arg name="needUpdate" type="b" direction="out"/>
    </method>
    <method name="AboutToShowGroup">
        <arg name="ids" type="ai"/>
        <arg name="updatesNeeded" type="ai" direction="out"/><arg name="idErrors" type="ai" direction="out"/>
    </method>
    <signal name="ItemsPropertiesUpdated">
        <arg name="updatedProps" type="a(ia{sv})"/><arg name="removedProps" type="a(ias)"/>
    </signal>
    <signal name="LayoutUpdated"><arg name="revision" type="u"/><arg name="parent" type="i"/></signal>
</interface></node>)xml";

// [["Control", "Shift", "d"]]; no key combination for a text that can't be read.
GVariant* shortcut_of(std::string_view accelerator) {
    // The modifiers come in a fixed order and the key last. The builder knows its type from the
    // start, so that it can also be ended while empty.
    GVariantBuilder combinations;
    g_variant_builder_init(&combinations, G_VARIANT_TYPE("aas"));
    if (auto shortcut = parse_shortcut(accelerator)) {
        std::vector<char const*> keys;
        if (shortcut->control) keys.push_back("Control");
        if (shortcut->alt) keys.push_back("Alt");
        if (shortcut->shift) keys.push_back("Shift");
        if (shortcut->super) keys.push_back("Super");
        keys.push_back(shortcut->key.c_str());
        g_variant_builder_add_value(&combinations, g_variant_new_strv(keys.data(), std::ssize(keys)));
    }
    return g_variant_builder_end(&combinations);
}

// As "a{sv}".
GVariant* properties_of(Item const& item, bool for_gnome, std::span<std::string const> names) {
    // No names mean all properties. The result is a floating reference, which the container that
    // it is put into takes over.
    GVariantBuilder properties;
    g_variant_builder_init(&properties, G_VARIANT_TYPE_VARDICT);
    auto add = [&](char const* name, GVariant* value) {
        if (names.empty() || std::ranges::find(names, name) != names.end())
            g_variant_builder_add(&properties, "{sv}", name, value);
        else
            g_variant_unref(g_variant_ref_sink(value));
    };
    if (item.kind == Item::Kind::Separator) {
        add("type", g_variant_new_string("separator"));
    } else {
        add("label", g_variant_new_string(menu_label(item.text, for_gnome).c_str()));
        add("enabled", g_variant_new_boolean(item.enabled));
    }
    if (item.kind == Item::Kind::Submenu) add("children-display", g_variant_new_string("submenu"));
    if (item.kind == Item::Kind::Check) {
        add("toggle-type", g_variant_new_string("checkmark"));
        add("toggle-state", g_variant_new_int32(item.checked));
    }
    if (!item.accelerator.empty()) add("shortcut", shortcut_of(item.accelerator));
    return g_variant_builder_end(&properties);
}

// Compares what the panel is sent. Kind and id are equal already, as update_children() matches by
// them; the payload never reaches the panel, and the items below are compared on their own.
bool looks_the_same(Item const& a, Item const& b) {
    auto look = [](Item const& item) {
        return std::tie(item.text, item.enabled, item.checked, item.accelerator);
    };
    return look(a) == look(b);
}

int number_at(GVariant* tuple, gsize index) {
    gint32 number = 0;
    g_variant_get_child(tuple, index, "i", &number);
    return number;
}

// The string is copied into the result before `text` releases the variant that owns the
// characters.
std::string text_at(GVariant* container, gsize index) {
    OwnedVariant text(g_variant_get_child_value(container, index));
    return g_variant_get_string(text.get(), nullptr);
}

template <class T>
std::vector<T> list_at(GVariant* tuple, gsize index, T (*element_at)(GVariant*, gsize)) {
    OwnedVariant array(g_variant_get_child_value(tuple, index));
    std::vector<T> list;
    for (gsize i = 0; i < g_variant_n_children(array.get()); ++i) list.push_back(element_at(array.get(), i));
    return list;
}

GVariant* array_of(std::vector<int> const& numbers) {
    return g_variant_new_fixed_array(G_VARIANT_TYPE_INT32, numbers.data(), numbers.size(), sizeof(int));
}

// Plasma 6 shows a menu that is higher than the screen with its first entries above the edge, where nobody can click them.
// A heading and a separator take that place.
void add_headings(std::vector<Item>& items) {
    // The list that is passed in gets no heading itself, only the submenus in it. A submenu of 20
    // items stays as it is, one of 21 grows to 23. The heading is a disabled action, so
    // handle_event() ignores clicks on it.
    for (auto& item : items) {
        add_headings(item.items);
        if (item.items.size() <= most_at_once) continue;
        item.items.insert(item.items.begin(), {{.enabled = false, .id = "heading", .text = item.text},
                                               {.kind = Item::Kind::Separator}});
    }
}

}  // namespace

void BusMenu::export_on(GDBusConnection* connection) {
    auto call = [](GDBusConnection*, char const* caller, char const*, char const*, char const* method,
                   GVariant* arguments, GDBusMethodInvocation* invocation, gpointer data) {
        auto* self = static_cast<BusMenu*>(data);
        // Stored before the call is answered, as on_submenu_fetched() compares it with panel_ to
        // notice that another panel has taken over.
        self->caller_ = caller;
        if (auto answer = self->answer(method, arguments))
            g_dbus_method_invocation_return_value(invocation, *answer);
        else
            g_dbus_method_invocation_return_error_literal(invocation, G_DBUS_ERROR, G_DBUS_ERROR_INVALID_ARGS,
                                                          answer.failure().message().c_str());
    };
    auto get = [](GDBusConnection*, char const*, char const*, char const*, char const* name, GError**,
                  gpointer) {
        // The description declares three properties, so whatever is neither "Version" nor "Status"
        // is "TextDirection".
        if (name == std::string_view("Version")) return g_variant_new_uint32(3);
        return g_variant_new_string(name == std::string_view("Status") ? "normal" : "ltr");
    };
    // emit() sends through this connection, so it is set before the export lets calls in that may
    // lead to signals.
    connection_ = connection;
    export_object(connection, path(for_gnome_), description, {.method_call = call, .get_property = get},
                  this);
}

void BusMenu::replace(std::vector<Item> items) {
    auto const* plasma = getenv("KDE_SESSION_VERSION");
    if (plasma && plasma == std::string_view("6")) add_headings(items);
    Changes changes;
    // The root's entry must exist already. Its own item stays; only what is below it is replaced.
    update_children(root, std::move(items), true, changes);
    announce(changes);
}

// `is_known`: the panel may have seen this submenu.
void BusMenu::update_children(int parent, std::vector<Item> items, bool is_known, Changes& changes) {
    // This reference and `entry` below stay valid while the recursion adds and removes other
    // entries, as entries_ is a map with nodes.
    auto& children = entries_.at(parent).children;
    auto const before = std::exchange(children, {});
    // Equal ids, such as those of separators, are matched in their order.
    std::multimap<std::pair<Item::Kind, Text>, int> unmatched;
    // Matching stays within one submenu, so an item that moves to another gets a new number. With
    // old separators 4, 7 and 9 of the same id and two such in the new menu, the new ones become 4
    // and 7, and 9 is forgotten.
    for (int number : before) {
        auto const& old = entries_.at(number).item;
        unmatched.emplace(std::pair(old.kind, old.id), number);
    }
    for (auto& item : items) {
        std::pair const key(item.kind, item.id);
        auto const match = unmatched.lower_bound(key);
        bool const existed = match != unmatched.end() && match->first == key;
        // New items count on from the last number instead of filling gaps, so a late click on a
        // removed item can't hit another one.
        int const number = existed ? unmatched.extract(match).mapped() : ++last_number_;
        auto& entry = entries_[number];
        // Has to come before the old item is overwritten. An entry that existed also keeps its
        // `copy` and `is_shown`.
        if (existed && !looks_the_same(entry.item, item)) changes.items.push_back(number);
        // The tree lives in the entries' `children`, so the stored item is left without items of
        // its own.
        auto below = std::exchange(item.items, {});
        entry.item = std::move(item);
        entry.parent = parent;
        children.push_back(number);
        update_children(number, std::move(below), existed, changes);
    }
    for (auto const& [key, number] : unmatched) forget(number);
    // Compares numbers, so added, removed and reordered items count, but not a changed text. A new
    // submenu isn't listed: the change of the one above it covers it.
    if (is_known && children != before) changes.submenus.push_back(parent);
}

void BusMenu::forget(int number) {
    // The entry leaves the map first, but `gone` keeps its children alive for the loop.
    auto gone = entries_.extract(number);
    for (int child : gone.mapped().children) forget(child);
}

// Without a destination the signal goes to whoever listens. The path tells the two menus apart,
// the one for GNOME and the other.
void BusMenu::emit(char const* signal, GVariant* arguments) const {
    g_dbus_connection_emit_signal(connection_, nullptr, path(for_gnome_), interface, signal, arguments,
                                  nullptr);
}

void BusMenu::announce(Changes changes) {
    // This empties changes.submenus, so the LayoutUpdated below is skipped for a panel that
    // fetches by submenu; request_next_fetch() sends it instead.
    if (fetches_by_submenu_) postpone(changes);
    if (!changes.items.empty()) {
        GVariantBuilder updated, removed;
        g_variant_builder_init(&updated, G_VARIANT_TYPE("a(ia{sv})"));
        g_variant_builder_init(&removed, G_VARIANT_TYPE("a(ias)"));
        for (int number : changes.items) {
            auto const& item = entries_.at(number).item;
            g_variant_builder_add(&updated, "(i@a{sv})", number, properties_of(item, for_gnome_, {}));
            // The updated properties just lack a shortcut that is gone, so it is named as removed.
            // Otherwise the panel could go on showing the old one.
            if (item.accelerator.empty())
                g_variant_builder_add_parsed(&removed, "(%i, ['shortcut'])", number);
        }
        emit("ItemsPropertiesUpdated", g_variant_new("(a(ia{sv})a(ias))", &updated, &removed));
    }
    if (!changes.submenus.empty()) {
        // One changed submenu is named itself. For several, such as 12 and 30, a single signal for
        // the root covers them all.
        int const parent = changes.submenus.size() == 1 ? changes.submenus.front() : root;
        emit("LayoutUpdated", g_variant_new("(ui)", ++revision_, parent));
    }
    request_next_fetch();
}

bool BusMenu::Entry::is_slow_to_fill() const { return is_shown && children.size() > most_at_once; }

// Leaves only the items that the panel has and can change at once.
void BusMenu::postpone(Changes& changes) {
    using enum Entry::Copy;
    // If 25 items of a submenu changed, that is more than 20: the submenu becomes Outdated, and
    // its items are dropped here and come with the next fetch. If 3 changed in a closed submenu of
    // 500 that is Current, they stay and are announced one by one.
    std::unordered_map<int, std::size_t> changed_items;  // by their submenus
    for (int number : changes.items) ++changed_items[entries_.at(number).parent];
    auto submenus = std::exchange(changes.submenus, {});
    for (auto const& [submenu, count] : changed_items)
        if (count > most_at_once || entries_.at(submenu).is_slow_to_fill()) submenus.push_back(submenu);
    // An Absent copy stays Absent, as the panel has nothing yet that could be outdated.
    for (int submenu : submenus)
        if (auto& copy = entries_.at(submenu).copy; copy == Current) copy = Outdated;
    std::erase_if(changes.items,
                  [&](int number) { return entries_.at(entries_.at(number).parent).copy != Current; });
}

// From the top, as the panel knows a submenu only once it has fetched the one above. Before the menu opens, nothing but
// that itself.
std::optional<int> BusMenu::find_outdated(int number) const {
    auto const& entry = entries_.at(number);
    if (entry.item.kind != Item::Kind::Submenu) return std::nullopt;
    // A long submenu that is shown is held back, and what is below it with it. handle_event() asks
    // again when it closes.
    if (entry.copy != Entry::Copy::Current)
        return entry.is_slow_to_fill() ? std::nullopt : std::optional(number);
    if (entries_.at(root).is_shown)
        for (int child : entry.children)
            if (auto const found = find_outdated(child)) return found;
    return std::nullopt;
}

// The next one follows when the panel has fetched this one: it could open one for which an answer is still waiting.
// Plasma ignores the first signal for a submenu that it has fetched by itself, and takes two as one.
void BusMenu::request_next_fetch() {
    if (!fetches_by_submenu_) return;
    if (auto const submenu = find_outdated(root))
        for (int i = 0; i < 2; ++i) emit("LayoutUpdated", g_variant_new("(ui)", ++revision_, *submenu));
}

Result<GVariant*> BusMenu::answer(std::string_view method, GVariant* arguments) {
    static std::map<std::string_view, Result<GVariant*> (BusMenu::*)(GVariant*)> const methods{
        {"GetLayout", &BusMenu::get_layout},
        {"GetGroupProperties", &BusMenu::get_group_properties},
        {"GetProperty", &BusMenu::get_property},
        {"Event", &BusMenu::event},
        {"EventGroup", &BusMenu::event_group},
        {"AboutToShow", &BusMenu::about_to_show},
        {"AboutToShowGroup", &BusMenu::about_to_show_group},
    };
    // at() throws for a name that isn't in the table, so a method that is added to the description
    // needs a row here too.
    return (this->*methods.at(method))(arguments);
}

Result<BusMenu::Entry*> BusMenu::find(int number) {
    auto found = entries_.find(number);
    if (found == entries_.end()) return fail("the menu has no item {}", number);
    return &found->second;
}

// A negative depth is no limit.
GVariant* BusMenu::layout(int number, int depth, Names names, std::size_t most_children) const {
    // With depth 1 the children come without their own, with 0 there are none, and -1 stays -1
    // down to the last level. `most_children` limits the first level alone, as the recursion
    // doesn't pass it on. The number must exist.
    auto const& entry = entries_.at(number);
    GVariantBuilder children;
    g_variant_builder_init(&children, G_VARIANT_TYPE("av"));
    if (depth != 0)
        for (int child : entry.children | std::views::take(most_children))
            g_variant_builder_add(&children, "v", layout(child, depth > 0 ? depth - 1 : depth, names));
    return g_variant_new("(i@a{sv}av)", number, properties_of(entry.item, for_gnome_, names), &children);
}

Result<GVariant*> BusMenu::get_layout(GVariant* arguments) {
    int const parent = number_at(arguments, 0), depth = number_at(arguments, 1);
    // Checked first, since the functions below use at(), which throws for an unknown number.
    TRY(find(parent));
    // Depth 1 is what marks a panel that fetches by submenu. Other depths get all children and
    // leave the entries' state alone.
    auto const most_children = depth == 1 ? TRY(on_submenu_fetched(parent)) : SIZE_MAX;
    // revision_ is read after on_submenu_fetched(), which may have raised it by announcing the
    // next submenu.
    return g_variant_new("(u@(ia{sv}av))", revision_,
                         layout(parent, depth, list_at(arguments, 2, text_at), most_children));
}

// Returns how many children the panel may get now. One that fetches a long submenu while it shows it gets the rest
// once that is closed.
Result<std::size_t> BusMenu::on_submenu_fetched(int number) {
    using enum Entry::Copy;
    fetches_by_submenu_ = true;
    // Another caller than last time is a new panel, which has none of the submenus yet.
    if (number == root && std::exchange(panel_, caller_) != caller_)
        for (auto& [_, entry] : entries_) entry.copy = Absent;
    auto& entry = entries_.at(number);
    bool const is_slow = entry.is_slow_to_fill();
    // Take a submenu of 500 that is shown and Absent: the first fetch gets 20 items and leaves it
    // Outdated, and further ones fail here. Once it is closed, request_next_fetch() announces it,
    // and the next fetch gets all 500 and makes it Current.
    if (is_slow && entry.copy == Outdated) return fail("the submenu {} changes once it is closed", number);
    auto const copy = is_slow ? Outdated : Current;
    // Only a change of state asks for more. The second fetch that a doubled signal can cause
    // changes nothing, so it starts no further round.
    if (std::exchange(entry.copy, copy) != copy) request_next_fetch();
    return is_slow ? most_at_once : SIZE_MAX;
}

// No numbers mean all items. Unknown ones are left out: the panel may be behind.
Result<GVariant*> BusMenu::get_group_properties(GVariant* arguments) {
    auto numbers = list_at(arguments, 0, number_at);
    auto const names = list_at(arguments, 1, text_at);
    if (numbers.empty())
        for (auto const& [number, entry] : entries_) numbers.push_back(number);
    GVariantBuilder all;
    g_variant_builder_init(&all, G_VARIANT_TYPE("a(ia{sv})"));
    for (int number : numbers)
        if (auto entry = find(number))
            g_variant_builder_add(&all, "(i@a{sv})", number,
                                  properties_of((*entry)->item, for_gnome_, names));
    return g_variant_new("(a(ia{sv}))", &all);
}

Result<GVariant*> BusMenu::get_property(GVariant* arguments) {
    auto const& item = TRY(find(number_at(arguments, 0)))->item;
    auto const name = text_at(arguments, 1);
    // Sunk, as the lookup merely borrows it. The lookup gives null for a property that this kind
    // of item lacks, such as "toggle-state" of an action.
    OwnedVariant all(g_variant_ref_sink(properties_of(item, for_gnome_, {})));
    OwnedVariant value(g_variant_lookup_value(all.get(), name.c_str(), nullptr));
    if (!value) return fail("the item has no property \"{}\"", name);
    return g_variant_new("(v)", value.get());
}

Result<> BusMenu::handle_event(GVariant* event) {
    int const number = number_at(event, 0);
    auto const name = text_at(event, 1);
    auto const found = find(number);
    if (!found) {
        // The panel may show an item that replace() has removed since. The program is told of such
        // a click, and the panel gets an error.
        if (name == "clicked") events_.picked_missing();
        return found.failure();
    }
    // The names are bound by position, so they must follow the order of the fields in Entry.
    auto& [item, parent, children, copy, is_shown] = **found;
    bool const acts = item.kind == Item::Kind::Action || item.kind == Item::Kind::Check;
    // Clicks on separators, submenus and disabled items are dropped without an error.
    if (name == "clicked" && acts && item.enabled) {
        events_.picked(item);
        // Plasma changes the mark by itself, whatever comes of the pick.
        if (fetches_by_submenu_ && item.kind == Item::Kind::Check) announce({.items = {number}});
    }
    // A long submenu may have been held back while it was shown. A second "closed" does nothing.
    if (name == "closed" && std::exchange(is_shown, false)) request_next_fetch();
    return {};
}

Result<GVariant*> BusMenu::event(GVariant* arguments) {
    TRY(handle_event(arguments));
    return g_variant_new("()");
}

Result<GVariant*> BusMenu::event_group(GVariant* arguments) {
    OwnedVariant events(g_variant_get_child_value(arguments, 0));
    auto const count = g_variant_n_children(events.get());
    std::vector<int> unknown;
    // An unknown item doesn't stop the events after it. Of three events with one unknown, two take
    // effect and the reply names the third; only if all are unknown does the call fail. An empty
    // list gets an empty reply.
    for (gsize i = 0; i < count; ++i) {
        OwnedVariant event(g_variant_get_child_value(events.get(), i));
        if (!handle_event(event.get())) unknown.push_back(number_at(event.get(), 0));
    }
    if (count > 0 && unknown.size() == count) return fail("the menu has none of these items");
    return g_variant_new("(@ai)", array_of(unknown));
}

void BusMenu::on_show(int number) {
    if (number == root) {
        events_.opens();
        for (auto& [_, entry] : entries_)
            entry.is_shown = false;  // a panel may not tell that it has closed them
    }
    // After the loop, which has reset the root as well, and before request_next_fetch(), which
    // looks below the root only while that is shown.
    entries_.at(number).is_shown = true;
    if (number == root) request_next_fetch();
}

// Submenus are always filled: some panels open them without asking. What has changed follows while the menu shows.
Result<GVariant*> BusMenu::about_to_show(GVariant* arguments) {
    int const number = number_at(arguments, 0);
    TRY(find(number));
    on_show(number);
    return g_variant_new("(b)", false);
}

Result<GVariant*> BusMenu::about_to_show_group(GVariant* arguments) {
    // Starts with all the numbers and loses the known ones, which are marked as shown on the way.
    // If 5 is known and 99 isn't, the reply is an empty list and [99]. Unlike in event_group(), it
    // is no error if all are unknown.
    auto unknown = list_at(arguments, 0, number_at);
    std::erase_if(unknown, [&](int number) {
        bool const is_known = entries_.contains(number);
        if (is_known) on_show(number);
        return is_known;
    });
    return g_variant_new("(@ai@ai)", array_of({}), array_of(unknown));
}

}  // namespace tolmo
