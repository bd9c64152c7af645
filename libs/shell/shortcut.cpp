/*
 * Turns text such as "Ctrl+KeyD" into a Shortcut. The parser cuts the text at each "+", looks up
 * the parts before a "+" among the modifiers and the last part among the keys, and stores the
 * keysym found there, so different spellings end as equal values. Both tables are built on first
 * use and only read afterwards. Their names are lowercase, so a part is trimmed and lowered before
 * its lookup.
 */
#include "shell/shortcut.h"

#include <algorithm>
#include <map>

#include "base/ascii_lower.h"
#include "base/white_space.h"

namespace tolmo {

namespace {

// Gives the flag to set as a pointer to member, or null for an unknown name. "cmdorctrl" means
// control here, while "cmd" alone means super.
bool Shortcut::* modifier_named(std::string_view name) {
    static std::map<std::string_view, bool Shortcut::*> const modifiers{
        {"ctrl", &Shortcut::control},
        {"control", &Shortcut::control},
        {"cmdorctrl", &Shortcut::control},
        {"cmdorcontrol", &Shortcut::control},
        {"commandorctrl", &Shortcut::control},
        {"commandorcontrol", &Shortcut::control},
        {"alt", &Shortcut::alt},
        {"option", &Shortcut::alt},
        {"shift", &Shortcut::shift},
        {"super", &Shortcut::super},
        {"meta", &Shortcut::super},
        {"cmd", &Shortcut::super},
        {"command", &Shortcut::super},
    };
    auto found = modifiers.find(name);
    return found == modifiers.end() ? nullptr : found->second;
}

struct NamedKey {
    std::string_view keysym;
    std::string_view name;
    // A row with two strings repeats its name here, so filling the map sets the same entry twice,
    // which does no harm.
    std::string_view other_name = name;
};

// The keysym column keeps X's own letter case because it goes into Shortcut::key unchanged. The
// other two columns must be lowercase to be found.
constexpr NamedKey named_keys[] = {
    {"grave", "backquote", "`"},
    {"backslash", "backslash", "\\"},
    {"bracketleft", "bracketleft", "["},
    {"bracketright", "bracketright", "]"},
    {"comma", "comma", ","},
    {"equal", "equal", "="},
    {"minus", "minus", "-"},
    {"period", "period", "."},
    {"apostrophe", "quote", "'"},
    {"semicolon", "semicolon", ";"},
    {"slash", "slash", "/"},
    {"space", "space"},
    {"Tab", "tab"},
    {"Return", "enter"},
    {"Escape", "escape", "esc"},
    {"BackSpace", "backspace"},
    {"Delete", "delete"},
    {"Insert", "insert"},
    {"Home", "home"},
    {"End", "end"},
    {"Prior", "pageup"},
    {"Next", "pagedown"},
    {"Up", "arrowup", "up"},
    {"Down", "arrowdown", "down"},
    {"Left", "arrowleft", "left"},
    {"Right", "arrowright", "right"},
    {"Print", "printscreen"},
    {"Scroll_Lock", "scrolllock"},
    {"Pause", "pause"},
    {"KP_Add", "numpadadd"},
    {"KP_Subtract", "numpadsubtract"},
    {"KP_Multiply", "numpadmultiply"},
    {"KP_Divide", "numpaddivide"},
    {"KP_Decimal", "numpaddecimal"},
    {"KP_Enter", "numpadenter"},
};

// By lowercase name.
std::map<std::string, std::string> list_keysyms() {
    std::map<std::string, std::string> keysyms;
    for (char c = 'a'; c <= 'z'; ++c) keysyms[{c}] = keysyms[fmt::format("key{}", c)] = std::string(1, c);
    // The two kinds of digit stay different keys: "1" and "digit1" give "1", but "numpad1" gives
    // "KP_1".
    for (char c = '0'; c <= '9'; ++c) {
        keysyms[{c}] = keysyms[fmt::format("digit{}", c)] = std::string(1, c);
        keysyms[fmt::format("numpad{}", c)] = fmt::format("KP_{}", c);
    }
    for (int n = 1; n <= 24; ++n) keysyms[fmt::format("f{}", n)] = fmt::format("F{}", n);
    for (auto const& key : named_keys)
        keysyms[std::string(key.name)] = keysyms[std::string(key.other_name)] = key.keysym;
    return keysyms;
}

}  // namespace

Result<Shortcut> parse_shortcut(std::string_view text) {
    static auto const keysyms = list_keysyms();
    Shortcut shortcut;
    auto rest = text;
    // "+" can't be a key itself, since it is taken as a separator: "Ctrl++D" leaves an empty name
    // between the two and fails as a modifier. Naming a modifier twice just sets its flag again.
    for (std::size_t plus; (plus = rest.find('+')) != rest.npos; rest.remove_prefix(plus + 1)) {
        auto name = trimmed(rest.substr(0, plus));
        auto modifier = modifier_named(ascii_lower(name));
        if (!modifier) return fail("invalid shortcut \"{}\": \"{}\" is not a modifier", text, name);
        shortcut.*modifier = true;
    }
    // What follows the last "+" must be a key. Empty text, "Ctrl+" and a lone "Ctrl" get this far
    // and fail here, as neither an empty name nor a modifier is in the map.
    auto key = keysyms.find(ascii_lower(trimmed(rest)));
    if (key == keysyms.end())
        return fail("invalid shortcut \"{}\": \"{}\" is not a key", text, trimmed(rest));
    shortcut.key = key->second;
    return shortcut;
}

}  // namespace tolmo
