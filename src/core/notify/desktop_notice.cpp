#include "core/notify/desktop_notice.h"

#include "base/replace_all.h"
#include "brask-tolmo-i18n/translation.h"
#include "core/notify/main_window_state.h"

namespace tolmo {

void notify_desktop_event(Shell& shell, DesktopNotice const& notice) {
    // In the order of the kinds.
    constexpr std::array names{"dashboardToggled",       "braskModeChanged",        "systemProxyToggled",
                               "systemProxyFailed",      "systemProxyGuardStopped", "tunModeToggled",
                               "lightweightModeEntered", "profilesReactivated",     "appQuit",
                               "appQuitFailed"};
    auto text = [&](std::string_view part) {
        auto const key = fmt::format("notifications.{}.{}", names[notice.kind], part);
        return std::string(translate(key));
    };
    bool const is_switch =
        notice.kind == DesktopNotice::SystemProxyToggled || notice.kind == DesktopNotice::TunModeToggled;
    auto body = replace_all(text(!is_switch ? "body" : notice.on ? "on" : "off"), "{mode}", notice.mode);
    shell.post([&shell, title = text("title"), body] { shell.desktop().notify(title, body); });
}

void notify_if_page_is_hidden(Shell& shell, DesktopNotice::Kind kind) {
    shell.post([&shell, kind] {
        auto const state = main_window_state(shell);
        if (state != MainWindowState::VisibleFocused && state != MainWindowState::VisibleUnfocused)
            notify_desktop_event(shell, {kind});
    });
}

}  // namespace tolmo
