// What a change of the settings or of the core's base configuration brings about in the running program.
//
//     auto const wanted = core_config_patch_effects({{"mode", "global"}});
//     if (wanted & effects(SettingsEffect::TrayIcon)) …
#pragma once

#include <cstdint>

namespace tolmo {

class Mapping;

// In the order in which they are carried out: by ConfigPatcher::apply_settings_effect, which has a case for each.
enum class SettingsEffect : std::uint8_t {
    UpdateCoreConfig,  // the core itself finds out what it takes
    AutoLaunch,
    Language,
    SystemProxy,
    Hotkeys,
    GlobalHotkeys,  // whether they work in other programs, too
    TrayMenu,
    TrayIcon,
    TrayTooltip,
    TrayClickEvent,
    LightweightMode,
    AppLogLevel,
    LogFiles,
    AutoBackup,
};

// A set of them, as the rows of the settings hold it: one bit each.
template <class... Effect>
constexpr std::uint32_t effects(Effect... all) {
    return (0U | ... | (1U << static_cast<unsigned>(all)));
}

// What a patch of the base configuration brings about. A key without effects of its own reloads the
// configuration, and is logged.
std::uint32_t core_config_patch_effects(Mapping const& patch);

}  // namespace tolmo
