#include "shell/headless/headless_desktop.h"

namespace tolmo {

namespace {

Value texts(std::vector<std::string> const& all) {
    List list;
    for (auto const& text : all) list.append(text);
    return list;
}

Value menu_state(std::vector<Tray::Item> const& items) {
    List list;
    for (auto const& item : items) {
        if (item.kind == Tray::Item::Kind::Separator) {
            list.append(Mapping{{"kind", "separator"}});
            continue;
        }
        Mapping state{{"id", item.id}, {"text", item.text}, {"enabled", item.enabled}};
        if (item.kind == Tray::Item::Kind::Check) state.set("checked", item.checked);
        if (!item.accelerator.empty()) state.set("accelerator", item.accelerator);
        if (item.kind == Tray::Item::Kind::Submenu) state.set("items", menu_state(item.items));
        list.append(state);
    }
    return list;
}

Tray::Item const* find_item(std::vector<Tray::Item> const& items, std::string_view id) {
    for (auto const& item : items) {
        if (item.id == id && item.kind != Tray::Item::Kind::Separator) return &item;
        if (auto const* found = find_item(item.items, id)) return found;
    }
    return nullptr;
}

}  // namespace

Result<> HeadlessTray::check_exists() const {
    if (!exists_) return fail("there is no tray icon");
    return {};
}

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

Result<> HeadlessTray::set_menu(std::vector<Item> menu) {
    TRY(check_exists());
    menu_ = std::move(menu);
    return {};
}

Result<> HeadlessTray::open_menu_on_click(bool on) {
    TRY(check_exists());
    menu_on_click_ = on;
    return {};
}

Tray::Item const* HeadlessTray::find(std::string_view id) const { return find_item(menu_, id); }

Value HeadlessTray::state() const {
    if (!exists_) return {};
    return Mapping{{"icon", icon_.name}, {"tooltip", tooltip_}, {"menu", menu_state(menu_)}};
}

Result<> HeadlessKeys::add(std::string const& shortcut) {
    if (!keys_.insert(shortcut).second) return fail("the shortcut \"{}\" is registered already", shortcut);
    return {};
}

Result<> HeadlessKeys::remove(std::string const& shortcut) {
    if (keys_.erase(shortcut) == 0) return fail("the shortcut \"{}\" is not registered", shortcut);
    return {};
}

Result<> HeadlessKeys::remove_all() {
    keys_.clear();
    return {};
}

Value HeadlessKeys::state() const { return texts({keys_.begin(), keys_.end()}); }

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

void HeadlessDesktop::ask(Dialog dialog, std::move_only_function<void(std::vector<std::string>)> answered) {
    auto id = ++last_dialog_;
    dialogs_.emplace(id, std::move(answered));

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
    auto found = dialogs_.extract(dialog);
    if (!found) return fail("there is no dialog {}", dialog);
    found.mapped()(std::move(value));
    return {};
}

}  // namespace tolmo
