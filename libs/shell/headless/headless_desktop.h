// What surrounds the windows when there is no display: it remembers what the program did.
#pragma once

#include <map>

#include "data/value.h"
#include "shell/desktop.h"
#include "shell/shortcut.h"

namespace tolmo {

// A tray icon that exists only as data. It counts as shown as soon as it is created, since no
// panel could hide it.
class HeadlessTray final : public TrayIcon {
public:
    bool exists() const override { return exists_; }
    bool shown() const override { return exists_; }
    Result<> create(Icon icon) override;
    Result<> set_icon(Icon icon) override;
    Result<> set_tooltip(std::string text) override;
    Result<> set_menu(std::vector<Item> menu, std::vector<Item> for_gnome) override;
    Result<> open_menu_on_click(bool on) override;

    // Only tells the setting: whoever simulates a click has to act on it.
    bool opens_menu_on_click() const { return menu_on_click_; }
    // Looks at any depth below the submenu with the id `within`; if that is empty, in both menus.
    Item const* find(std::string_view id, std::string_view within) const;
    Value state() const;

private:
    Result<> check_exists() const;

    bool exists_ = false;
    bool menu_on_click_ = false;
    Icon icon_;
    std::string tooltip_;
    // find() can reach items of both menus, while state() describes only menu_.
    std::vector<Item> menu_, gnome_menu_;
};

// Nothing is grabbed from a keyboard here, so add() fails only for a text that does not parse or a
// shortcut already present.
class HeadlessKeys final : public GlobalKeys {
public:
    Result<bool> registered(std::string const& shortcut) override;
    Result<> add(std::string const& shortcut) override;
    Result<> remove(std::string const& shortcut) override;
    Result<> remove_all() override;
    bool work_everywhere() const override { return true; }

    Value state() const;

private:
    std::map<Shortcut, std::string> keys_;  // with the text as it was added
};

// Not locked anywhere, so calls must not overlap between threads.
class HeadlessDesktop final : public Desktop {
public:
    using Report = std::function<void(Value)>;
    explicit HeadlessDesktop(Report report) : report_(std::move(report)) {}

    void use_theme(Theme theme) override { theme_ = theme; }
    void notify(std::string title, std::string body) override;
    Result<> copy(std::string text) override;
    // Calls back before it returns, with an empty optional if nothing has been copied yet.
    void paste(TextPasted pasted) override { pasted(clipboard_); }
    Result<> open(std::string const& what) override;
    void ask(Dialog dialog, DialogAnswered answered) override;

    Result<> answer(std::uint64_t dialog, std::vector<std::string> value);
    // Null until the first copy. A copied empty text is a text, not null.
    Value clipboard() const { return clipboard_ ? Value(*clipboard_) : Value(); }
    Value notifications() const { return notifications_; }
    Value theme() const;

private:
    Report report_;
    std::optional<std::string> clipboard_;
    Theme theme_ = Theme::System;
    List notifications_;
    // The callbacks of dialogs still open, by id. An entry leaves when it is answered.
    std::map<std::uint64_t, DialogAnswered> dialogs_;
    // Raised before use, so the first dialog is 1 and 0 never names one. Ids are not used again
    // after an answer.
    std::uint64_t last_dialog_ = 0;
};

}  // namespace tolmo
