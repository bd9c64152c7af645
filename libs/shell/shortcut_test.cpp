/*
 * Checks parse_shortcut with texts that must give a known Shortcut and with texts that it must
 * refuse.
 */
#include "shell/shortcut.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(Shortcut, IsReadInAnySpelling) {
    std::pair<std::string_view, Shortcut> const cases[] = {
        {"Ctrl+Shift+D", {.control = true, .shift = true, .key = "d"}},
        {" shift + CONTROL + keyd ", {.control = true, .shift = true, .key = "d"}},
        {"CmdOrCtrl+Q", {.control = true, .key = "q"}},
        {"Alt+F9", {.alt = true, .key = "F9"}},
        {"Super+KeyD", {.super = true, .key = "d"}},
        {"Ctrl+Digit1", {.control = true, .key = "1"}},
        {"CTRL+NUMPAD1", {.control = true, .key = "KP_1"}},
        {"Cmd+/", {.super = true, .key = "slash"}},
        {"PageUp", {.key = "Prior"}},
    };
    for (auto const& [text, expected] : cases) {
        auto read = parse_shortcut(text);
        // `read` is tested first, because a failed result has no value to compare.
        EXPECT_TRUE(read && *read == expected) << text;
    }
}

TEST(Shortcut, NeedsExactlyOneKnownKeyAtItsEnd) {
    // "+D" has an empty modifier, "D+Ctrl" and "Ctrl+A+B" have a key where a modifier must be, and
    // F25 lies just past the last function key in the table.
    for (auto text : {"", "Ctrl", "Ctrl+", "+D", "Ctrl++D", "D+Ctrl", "Ctrl+A+B", "Ctrl+F25", "Hyper+D"})
        EXPECT_FALSE(parse_shortcut(text)) << text;
}

}  // namespace
}  // namespace tolmo
