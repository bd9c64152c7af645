#include "core/notify/desktop_notice.h"

#include "base/replace_all.h"
#include "brask-tolmo-i18n/translation.h"
#include "shell/shell.h"

namespace tolmo {

namespace {

struct TextKeys {
    std::string_view title, body;
};

// In the order of the kinds.
constexpr TextKeys text_keys[] = {
    {"appQuit.title", "appQuit.body"},
    {"appQuitFailed.title", "appQuitFailed.body"},
    {"braskModeChanged.title", "braskModeChanged.body"},
    {"braskModeChanged.title", "braskModeFailed.body"},
    {"coreStopped.title", "coreRestartFailed.body"},
    {"coreStopped.title", "coreStopped.body"},
    {"dashboardToggled.title", "dashboardToggled.body"},
    {"lightweightModeEntered.title", "lightweightModeEntered.body"},
    {"systemProxyToggled.title", "mixedPortMoved.body"},
    {"systemProxyToggled.title", "noFreePort.body"},
    {"nodeSwitchFailed.title", "profileSwitchFailed.body"},
    {"coreStopped.title", "portUnavailable.body"},
    {"profilesReactivated.title", "profileNotUsed.body"},
    {"profilesReactivated.title", "profileSwitchFailed.body"},
    {"profilesReactivated.title", "profilesReactivated.body"},
    {"profilesReactivated.title", "providersNotLoaded.body"},
    {"systemProxyToggled.title", "systemProxyToggled.off"},
    {"systemProxyToggled.title", "systemProxyToggled.on"},
    {"systemProxyFailed.title", "systemProxyFailed.body"},
    {"systemProxyToggled.title", "systemProxyLost.body"},
    {"tunModeToggled.title", "tunModeToggled.off"},
    {"tunModeToggled.title", "tunModeToggled.on"},
    {"tunModeToggled.title", "tunModeFailed.body"},
    {"tunModeToggled.title", "tunModeImpossible.body"},
    {"tunModeToggled.title", "tunModeLost.body"},
};
static_assert(std::size(text_keys) == DesktopNotice::TunModeLost + 1);

std::string text_of(std::string_view key) {
    return std::string(translate(fmt::format("notifications.{}", key)));
}

}  // namespace

void notify_desktop_event(Shell& shell, DesktopNotice const& notice) {
    auto const keys = text_keys[notice.kind];
    auto body = text_of(keys.body);
    for (auto const& [name, value] : notice.values)
        body = replace_all(std::move(body), fmt::format("{{{}}}", name), value);
    shell.post([&shell, title = text_of(keys.title), body] { shell.desktop().notify(title, body); });
}

}  // namespace tolmo
