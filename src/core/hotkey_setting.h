// An entry of the setting `hotkeys`: "toggle_tun_mode,Ctrl+Shift+T".
#pragma once

#include "base/failure.h"
#include "base/white_space.h"
#include "data/enumeration.h"

namespace tolmo {

enum class HotkeyFunction : std::uint8_t {
    OpenOrCloseDashboard,
    BraskModeRule,
    BraskModeGlobal,
    BraskModeDirect,
    ToggleSystemProxy,
    ToggleTunMode,
    EntryLightweightMode,
    ReactivateProfiles,
    Quit,
};
constexpr auto words(HotkeyFunction) {
    using enum HotkeyFunction;
    return std::array{
        word(OpenOrCloseDashboard, "open_or_close_dashboard", "OpenOrCloseDashboard"),
        word(BraskModeRule, "brask_mode_rule", "BraskModeRule"),
        word(BraskModeGlobal, "brask_mode_global", "BraskModeGlobal"),
        word(BraskModeDirect, "brask_mode_direct", "BraskModeDirect"),
        word(ToggleSystemProxy, "toggle_system_proxy", "ToggleSystemProxy"),
        word(ToggleTunMode, "toggle_tun_mode", "ToggleTunMode"),
        word(EntryLightweightMode, "entry_lightweight_mode", "EntryLightweightMode"),
        word(ReactivateProfiles, "reactivate_profiles", "ReactivateProfiles"),
        word(Quit, "quit", "Quit"),
    };
}

inline Result<HotkeyFunction> parse_hotkey_function(std::string_view text) {
    if (auto function = parse<HotkeyFunction>(trimmed(text))) return *function;
    return fail("invalid hotkey function: {}", text);
}

// Views into the entry, not trimmed.
struct HotkeySetting {
    std::string_view function;
    std::string_view shortcut;
};

// Nothing without a comma. What follows a second comma is ignored.
inline std::optional<HotkeySetting> split_hotkey_setting(std::string_view entry) {
    auto const comma = entry.find(',');
    if (comma == entry.npos) return std::nullopt;
    auto const rest = entry.substr(comma + 1);
    return HotkeySetting{entry.substr(0, comma), rest.substr(0, rest.find(','))};
}

}  // namespace tolmo
