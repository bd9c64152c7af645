// What the program tells the user through the desktop's notifications:
//
//     notify_desktop_event(shell, {.kind = DesktopNotice::TunModeToggled, .on = true});
#pragma once

#include <cstdint>
#include <string_view>

namespace tolmo {

class Shell;

struct DesktopNotice {
    enum Kind : std::uint8_t {
        DashboardToggled,
        BraskModeChanged,
        SystemProxyToggled,
        SystemProxyFailed,
        SystemProxyGuardStopped,
        TunModeToggled,
        LightweightModeEntered,
        ProfilesReactivated,
        AppQuit,
        AppQuitFailed,
    };
    Kind kind;
    std::string_view mode = {};  // of BraskModeChanged
    bool on = false;             // of SystemProxyToggled and TunModeToggled
};

// In the current language. From any thread; never waits.
void notify_desktop_event(Shell& shell, DesktopNotice const& notice);
// The same for what a visible page tells by itself.
void notify_if_page_is_hidden(Shell& shell, DesktopNotice::Kind kind);

}  // namespace tolmo
