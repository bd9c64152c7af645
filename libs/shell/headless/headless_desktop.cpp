/*
 * Keeps the tray, the global shortcuts and the desktop services purely in memory. Calls from the
 * program change plain fields, and the state functions turn these into values that can be written
 * as JSON. Notifications, opened targets and dialogs are also passed to report_ as they happen. A
 * dialog stays open between two calls: ask() stores its callback under a new id and reports it,
 * and answer() takes the callback out and runs it.
 */
#include "shell/headless/headless_desktop.h"

#include <algorithm>

namespace tolmo {

namespace {

Value texts(std::vector<std::string> const& all) {
    List list;
    for (auto const& text : all) list.append(text);
    return list;
}

// Optional members appear only where they mean something: "checked" on check items, "accelerator"
// if there is one, "items" on submenus, which are converted by recursion. A separator has only its
// kind.
Value menu_state(std::vector<TrayIcon::Item> const& items) {
    List list;
    for (auto const& item : items) {
        if (item.kind == TrayIcon::Item::Kind::Separator) {
            list.append(Mapping{{"kind", "separator"}});
            continue;
        }
        Mapping state{{"id", item.id}, {"text", item.text}, {"enabled", item.enabled}};
        if (item.kind == TrayIcon::Item::Kind::Check) state.set("checked", item.checked);
        if (!item.accelerator.empty()) state.set("accelerator", item.accelerator);
        if (item.kind == TrayIcon::Item::Kind::Submenu) state.set("items", menu_state(item.items));
        list.append(state);
    }
    return list;
}

// Searches depth first, so with duplicate ids a parent wins over its children, and these win over
// the parent's later siblings. Separators never match. The result points into `items` and is valid
// only until that vector changes.
TrayIcon::Item const* find_item(std::vector<TrayIcon::Item> const& items, std::string_view id) {
    for (auto const& item : items) {
        if (item.id == id && item.kind != TrayIcon::Item::Kind::Separator) return &item;
        if (auto const* found = find_item(item.items, id)) return found;
    }
    return nullptr;
}

}  // namespace

Result<> HeadlessTray::check_exists() const {
    if (!exists_) return fail("there is no tray icon");
    return {};
}

// A second create() fails and leaves the first icon as it is. The setters below fail until this
// has succeeded.
Result<> HeadlessTray::create(Icon icon) {
    if (exists_) return fail("there is a tray icon already");
    exists_ = true;
    icon_ = std::move(icon);
    return {};
}

Result<> HeadlessTray::set_icon(Icon icon) {
    TRY(check_exists());
    icon_ = std::move(icon);
    return {};
}

Result<> HeadlessTray::set_tooltip(std::string text) {
    TRY(check_exists());
    tooltip_ = std::move(text);
    return {};
}

// Both menus are replaced together, which invalidates pointers that find() returned earlier.
Result<> HeadlessTray::set_menu(std::vector<Item> menu, std::vector<Item> for_gnome) {
    TRY(check_exists());
    menu_ = std::move(menu);
    gnome_menu_ = std::move(for_gnome);
    return {};
}

Result<> HeadlessTray::open_menu_on_click(bool on) {
    TRY(check_exists());
    menu_on_click_ = on;
    return {};
}

// Without `within`, the GNOME menu is searched only if the normal one lacks the id. With it, only
// the normal menu counts, and an unknown submenu gives null rather than a search elsewhere.
TrayIcon::Item const* HeadlessTray::find(std::string_view id, std::string_view within) const {
    if (within.empty()) {
        auto const* found = find_item(menu_, id);
        return found ? found : find_item(gnome_menu_, id);
    }
    auto const* submenu = find_item(menu_, within);
    return submenu ? find_item(submenu->items, id) : nullptr;
}

// Null means that there is no tray icon. Only the normal menu is listed, not the one for GNOME.
Value HeadlessTray::state() const {
    if (!exists_) return {};
    return Mapping{{"icon", icon_.name}, {"tooltip", tooltip_}, {"menu", menu_state(menu_)}};
}

// Shortcuts are compared in parsed form, so two spellings that parse alike are the same key. A
// text that does not parse is a failure, not false.
Result<bool> HeadlessKeys::registered(std::string const& shortcut) {
    return keys_.contains(TRY(parse_shortcut(shortcut)));
}

Result<> HeadlessKeys::add(std::string const& shortcut) {
    // If the key is taken, emplace changes nothing, so the text of the first registration stays.
    if (!keys_.emplace(TRY(parse_shortcut(shortcut)), shortcut).second)
        return fail("the shortcut \"{}\" is registered already", shortcut);
    return {};
}

Result<> HeadlessKeys::remove(std::string const& shortcut) {
    if (keys_.erase(TRY(parse_shortcut(shortcut))) == 0)
        return fail("the shortcut \"{}\" is not registered", shortcut);
    return {};
}

Result<> HeadlessKeys::remove_all() {
    keys_.clear();
    return {};
}

Value HeadlessKeys::state() const {
    std::vector<std::string> all;
    for (auto const& [shortcut, text] : keys_) all.push_back(text);
    // The map is ordered by parsed shortcut, so the texts are sorted again to list them
    // alphabetically.
    std::ranges::sort(all);
    return texts(all);
}

// Null stands for a program that leaves the choice to the system.
Value HeadlessDesktop::theme() const {
    if (theme_ == Theme::System) return {};
    return theme_ == Theme::Dark ? "dark" : "light";
}

// Kept for later queries through notifications(), and reported at once as well.
void HeadlessDesktop::notify(std::string title, std::string body) {
    notifications_.append(Mapping{{"title", title}, {"body", body}});
    report_(Mapping{{"shell", "notification"}, {"title", title}, {"body", body}});
}

Result<> HeadlessDesktop::copy(std::string text) {
    clipboard_ = std::move(text);
    return {};
}

Result<> HeadlessDesktop::open(std::string const& what) {
    report_(Mapping{{"shell", "open"}, {"target", what}});
    return {};
}

void HeadlessDesktop::ask(Dialog dialog, DialogAnswered answered) {
    auto id = ++last_dialog_;
    // Stored before the report goes out, so an answer given from within report_ would already find
    // it.
    dialogs_.emplace(id, std::move(answered));

    // Indexed by the dialog's kind, so the order must match that of Dialog::Kind.
    constexpr std::array kinds{"open", "save", "message"};
    Mapping report{{"shell", "dialog"},
                   {"dialog", id},
                   {"kind", kinds[static_cast<std::size_t>(dialog.kind)]},
                   {"title", dialog.title},
                   {"text", dialog.text}};
    if (dialog.kind == Dialog::Kind::Message) {
        report.set("buttons", texts(dialog.buttons));
    } else {
        List filters;
        for (auto const& filter : dialog.filters)
            filters.append(Mapping{{"name", filter.name}, {"extensions", texts(filter.extensions)}});
        report.set("filters", filters);
        report.set("folders", dialog.folders);
        report.set("multiple", dialog.multiple);
    }
    report_(report);
}

Result<> HeadlessDesktop::answer(std::uint64_t dialog, std::vector<std::string> value) {
    // Taken out before the callback runs. A second answer to the same id therefore fails, and the
    // callback can open another dialog without disturbing this one.
    auto found = dialogs_.extract(dialog);
    if (!found) return fail("there is no dialog {}", dialog);
    found.mapped()(std::move(value));
    return {};
}

}  // namespace tolmo
