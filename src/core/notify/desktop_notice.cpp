/*
 * A notice is turned into text twice: in English and with names hidden for the log, then in the
 * user's language for the desktop. Both look up the same body key, which the notice's kind picks
 * from one table by its position. The finished text is handed to the event loop, so the calling
 * thread doesn't wait for the desktop.
 */
#include "core/notify/desktop_notice.h"

#include <algorithm>
#include <array>

#include "base/replace_all.h"
#include "base/shortened.h"
#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/log.h"
#include "data/enumeration.h"
#include "shell/shell.h"

namespace tolmo {

namespace {

// Both are keys below "notifications.", not texts. Several kinds share a title, such as
// "coreStopped.title", and differ in the body.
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
    {"nodeSwitchFailed.title", "groupsEmpty.body"},
    {"lightweightModeEntered.title", "lightweightModeEntered.body"},
    {"lightweightModeEntered.title", "lightweightModeEntered.withoutTray"},
    {"menuItemMissing.title", "menuItemMissing.body"},
    {"systemProxyToggled.title", "mixedPortMoved.body"},
    {"systemProxyToggled.title", "noFreePort.body"},
    {"nodeSwitchFailed.title", "nodeLost.body"},
    {"nodeSwitchFailed.title", "profileSwitchFailed.body"},
    {"coreStopped.title", "portUnavailable.body"},
    {"profilesReactivated.title", "profileNotUsed.body"},
    {"profilesReactivated.title", "profileSwitchFailed.body"},
    {"profilesReactivated.title", "profilesReactivated.body"},
    {"profilesReactivated.title", "providersNotLoaded.body"},
    {"profilesReactivated.title", "scriptFailed.body"},
    {"systemProxyToggled.title", "systemProxyToggled.off"},
    {"systemProxyToggled.title", "systemProxyToggled.on"},
    {"systemProxyFailed.title", "systemProxyFailed.body"},
    {"systemProxyToggled.title", "systemProxyIgnored.body"},
    {"systemProxyToggled.title", "systemProxyLeftOn.body"},
    {"systemProxyToggled.title", "systemProxyLost.body"},
    {"systemProxyToggled.title", "systemProxyMissed.body"},
    {"tunModeToggled.title", "tunModeToggled.off"},
    {"tunModeToggled.title", "tunModeToggled.on"},
    {"tunModeToggled.title", "tunModeFailed.body"},
    {"tunModeToggled.title", "tunModeImpossible.body"},
    {"tunModeToggled.title", "tunModeLost.body"},
};
// This catches a missing or extra row, but not two rows in the wrong order: those compile and show
// the wrong text. A new kind needs its row at the same position as in the enumeration.
static_assert(std::size(text_keys) == member_count<DesktopNotice::Kind>());

}  // namespace

std::string english_text(DesktopNotice const& notice) {
    // A placeholder that isn't listed here is hidden in the log, so a new one is private until it
    // is added.
    constexpr std::array<std::string_view, 4> shown{"mode", "new", "old", "port"};  // all others are names
    auto const key = fmt::format("notifications.{}", text_keys[notice.kind].body);
    // A missing translation leaves the key itself, so the log still tells which notice it was.
    std::string text(lookup_translation("en", key).value_or(key));
    // For a repeated text only the first entry is logged. The tripled braces give one literal pair
    // around the name: "mode" becomes "{mode}", which turns into "Rule", while a "{name}" would
    // turn into "…".
    for (auto const& [name, value] : notice.each.empty() ? notice.values : notice.each.front())
        text = replace_all(std::move(text), fmt::format("{{{}}}", name),
                           std::ranges::count(shown, name) ? value : "…");
    return text;
}

void notify_desktop_event(Shell& shell, DesktopNotice const& notice) {
    log_info(LogCategory::Frontend, "Desktop notification: {}", english_text(notice));
    constexpr std::size_t most_lines = 3;
    auto const keys = text_keys[notice.kind];
    // Takes its values as a copy, because it shortens them in place and the notice is const.
    auto const sentence = [&](DesktopNotice::Values values) {
        for (auto& [name, value] : values)
            value = shortened(value, 200, 100);  // such as names from a profile
        return translate_sentence(fmt::format("notifications.{}", keys.body), values);
    };
    auto title = std::string(translate(fmt::format("notifications.{}", keys.title)));
    // With entries in `each`, `values` isn't used at all; every line is made from its own entry.
    auto body = notice.each.empty() ? sentence(notice.values) : "";
    for (std::size_t i = 0; i < std::min(notice.each.size(), most_lines); ++i)
        body += (i > 0 ? "\n" : "") + sentence(notice.each[i]);
    // Five entries give three lines and a fourth with only "…"; exactly three give no such line.
    if (notice.each.size() > most_lines) body += "\n…";
    // Title and body are copied into the task, as it may run after this function has returned. The
    // shell is only referred to, so it must still exist then.
    shell.post([&shell, title, body] { shell.desktop().notify(title, body); });
}

}  // namespace tolmo
