// What the program tells the user through the desktop's notifications:
//
//     notify_desktop_event(shell, {DesktopNotice::BraskModeChanged, {{"mode", "Rule"}}});
//
// What a visible page tells by itself goes through PageEvents::notify_if_page_is_hidden().
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace tolmo {

class Shell;

struct DesktopNotice {
    enum Kind : std::uint8_t {
        AppQuit,
        AppQuitFailed,
        BraskModeChanged,
        BraskModeFailed,
        ChainLost,
        CoreRestartFailed,
        CoreStopped,
        CoreStoppedAllDirect,  // programs that went through it now connect directly
        DashboardToggled,
        GroupsEmpty,
        LightweightModeEntered,
        LightweightModeWithoutTray,
        MenuItemMissing,
        MixedPortMoved,
        NoFreePort,
        NodeLost,
        NodeSwitchFailed,
        PortUnavailable,
        ProfileNotUsed,
        ProfileSwitchFailed,
        ProfilesReactivated,
        ProvidersNotLoaded,
        ScriptFailed,
        SystemProxyDisabled,
        SystemProxyEnabled,
        SystemProxyFailed,
        SystemProxyIgnored,
        SystemProxyLeftOn,  // after the program's end
        SystemProxyLost,
        SystemProxyMissed,  // by browsers that are open already
        TunModeDisabled,
        TunModeEnabled,
        TunModeFailed,
        TunModeImpossible,
        TunModeLost,
    };
    Kind kind;
    using Values = std::map<std::string, std::string>;
    Values values = {};             // for the text's placeholders
    std::vector<Values> each = {};  // the same for a text that is repeated, a line for each
};

// In the current language. From any thread; never waits.
void notify_desktop_event(Shell& shell, DesktopNotice const& notice);

// For the log: in English, and without names. That of a profile may be its owner's token.
std::string english_text(DesktopNotice const& notice);

}  // namespace tolmo
