// What a desktop offers around the windows. Each facility here is one that is missing: its
// functions fail, or do nothing. The shells put their own in its place.
//
// All functions are called on the event loop's thread and return at once.
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/failure.h"
#include "data/text.h"
#include "shell/window.h"

namespace tolmo {

// The icon in the desktop's bar with its menu. There is at most one.
class TrayIcon {
public:
    struct Icon {
        std::string name;  // what the picture stands for, or where it is from
        Size size;
        std::string rgba;  // four bytes a pixel, row by row
    };
    using Payload = std::array<Text, 2>;
    // A menu can have tens of thousands of items, so an item is small and shares its texts.
    struct Item {
        enum class Kind { Action, Check, Submenu, Separator };
        Kind kind = Kind::Action;
        bool enabled = true;
        bool checked = false;
        Text id;  // given to on_menu_item()
        Text text;
        Text accelerator;  // a shortcut that is shown beside the text
        Payload payload;   // given to on_menu_item() as well
        std::vector<Item> items;
    };

    virtual ~TrayIcon() = default;
    virtual bool exists() const { return false; }
    // Whether a panel shows it now. A panel may come after create(), go, or never be there.
    virtual bool shown() const { return false; }
    virtual Result<> create(Icon) { return missing(); }
    virtual Result<> set_icon(Icon) { return missing(); }
    virtual Result<> set_tooltip(std::string) { return missing(); }
    // GNOME gets a menu of its own: it stands still while it builds thousands of items, and scrolls only submenus.
    virtual Result<> set_menu(std::vector<Item> /*menu*/, std::vector<Item> /*for_gnome*/) {
        return missing();
    }
    // Whether a left click opens the menu, and isn't told to the program.
    virtual Result<> open_menu_on_click(bool) { return missing(); }

private:
    static Failure missing() { return fail("the desktop has no tray"); }
};

// Shortcuts that work while another program has the focus: "CmdOrCtrl+Shift+D" (shell/shortcut.h).
// Any spelling finds a shortcut; on_key() gets the text that was added.
class GlobalKeys {
public:
    virtual ~GlobalKeys() = default;
    virtual Result<bool> registered(std::string const&) { return missing(); }
    virtual Result<> add(std::string const&) { return missing(); }
    virtual Result<> remove(std::string const&) { return missing(); }
    virtual Result<> remove_all() { return {}; }
    // Whether they really work whichever program has the focus.
    virtual bool work_everywhere() const { return false; }

private:
    static Failure missing() { return fail("the desktop has no global shortcuts"); }
};

struct Dialog {
    enum class Kind { Open, Save, Message };
    Kind kind = Kind::Message;
    std::string title;
    std::string text;  // of a message; otherwise the path that is suggested
    std::vector<std::string> buttons;
    struct Filter {
        std::string name;
        std::vector<std::string> extensions;
    };
    std::vector<Filter> filters;
    bool folders = false;   // choose a folder, not a file
    bool multiple = false;  // several may be chosen
};

// Gets the chosen paths, or the text of the pressed button; nothing if the dialog was cancelled.
using DialogAnswered = std::move_only_function<void(std::vector<std::string>)>;
// Gets nothing if the clipboard holds no text.
using TextPasted = std::move_only_function<void(std::optional<std::string>)>;

class Desktop {
public:
    virtual ~Desktop() = default;
    // Whether the user has chosen light windows.
    virtual bool is_light() const { return false; }
    // Paints the windows, and what their pages are told of the desktop, in this theme from now on.
    virtual void use_theme(Theme) {}
    virtual void notify(std::string /*title*/, std::string /*body*/) {}
    virtual Result<> copy(std::string) { return fail("the desktop has no clipboard"); }
    virtual void paste(TextPasted pasted) { pasted(std::nullopt); }
    // Opens a file, a folder or an address in the program that the user has chosen for it.
    virtual Result<> open(std::string const&) { return fail("the desktop can't open anything"); }
    virtual void ask(Dialog, DialogAnswered answered) { answered({}); }
};

}  // namespace tolmo
