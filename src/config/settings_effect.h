// What a change of the settings or of the core's base configuration brings about in the running program.
#pragma once

#include <cstdint>

namespace tolmo {

// In the order in which they are carried out.
enum class SettingsEffect : std::uint8_t {
    RestartCore,
    UpdateCoreConfig,
    AutoLaunch,
    Language,
    SystemProxy,
    Hotkeys,
    TrayMenu,
    TrayIcon,
    TrayTooltip,
    TrayClickEvent,
    LightweightMode,
    AppLogLevel,
    LogFiles,
    AutoBackup,  // once the change is committed
};

// A set of them, as the rows of the settings hold it: one bit each.
template <class... Effect>
constexpr std::uint32_t effects(Effect... all) {
    return (0U | ... | (1U << static_cast<unsigned>(all)));
}

}  // namespace tolmo
