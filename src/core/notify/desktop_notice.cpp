#include "core/notify/desktop_notice.h"

#include "base/replace_all.h"
#include "base/shortened.h"
#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/log.h"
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
    {"nodeSwitchFailed.title", "chainLost.body"},
    {"coreStopped.title", "coreRestartFailed.body"},
    {"coreStopped.title", "coreStopped.body"},
    {"coreStopped.title", "coreStopped.direct"},
    {"dashboardToggled.title", "dashboardToggled.body"},
    {"lightweightModeEntered.title", "lightweightModeEntered.body"},
    {"lightweightModeEntered.title", "lightweightModeEntered.withoutTray"},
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
    {"systemProxyToggled.title", "systemProxyIgnored.body"},
    {"systemProxyToggled.title", "systemProxyLost.body"},
    {"tunModeToggled.title", "tunModeToggled.off"},
    {"tunModeToggled.title", "tunModeToggled.on"},
    {"tunModeToggled.title", "tunModeFailed.body"},
    {"tunModeToggled.title", "tunModeImpossible.body"},
    {"tunModeToggled.title", "tunModeLost.body"},
};
static_assert(std::size(text_keys) == DesktopNotice::TunModeLost + 1);

}  // namespace

std::string english_text(DesktopNotice const& notice) {
    auto const key = fmt::format("notifications.{}", text_keys[notice.kind].body);
    std::string text(lookup_translation("en", key).value_or(key));
    for (auto const& [name, value] : notice.values)
        text =
            replace_all(std::move(text), fmt::format("{{{}}}", name), name.starts_with("name") ? "…" : value);
    return text;
}

void notify_desktop_event(Shell& shell, DesktopNotice const& notice) {
    log_info(LogCategory::Frontend, "Desktop notification: {}", english_text(notice));
    auto const keys = text_keys[notice.kind];
    auto values = notice.values;
    for (auto& [name, value] : values) value = shortened(value, 200, 100);  // such as names from a profile
    auto title = std::string(translate(fmt::format("notifications.{}", keys.title)));
    auto body = translate_sentence(fmt::format("notifications.{}", keys.body), values);
    shell.post([&shell, title, body] { shell.desktop().notify(title, body); });
}

}  // namespace tolmo
