// A keyboard shortcut, read from the text that the settings hold:
//
//     auto shortcut = TRY(parse_shortcut("CmdOrCtrl+Shift+KeyD"));    // control, shift, key "d"
//
// Modifiers come first, then one key, all joined by "+" and in any letter case. A key is a character
// ("D", "1", "/") or the name that a browser gives it in `KeyboardEvent.code` ("KeyD", "F9", "Numpad1").
#pragma once

#include <compare>
#include <string>
#include <string_view>

#include "base/failure.h"

namespace tolmo {

// Different spellings of one shortcut compare equal.
struct Shortcut {
    bool control = false;
    bool alt = false;
    bool shift = false;
    bool super = false;
    std::string key;  // the name of its X keysym: "d", "F9", "KP_1"

    auto operator<=>(Shortcut const&) const = default;
};

Result<Shortcut> parse_shortcut(std::string_view text);

}  // namespace tolmo
