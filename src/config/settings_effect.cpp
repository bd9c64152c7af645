/*
 * Turns a patch of the core's base configuration into a set of effect bits by looking up each key
 * in a table. The set starts with UpdateCoreConfig, so an empty patch or an unknown key reloads
 * the configuration as well.
 */
#include "config/settings_effect.h"

#include <algorithm>

#include "brask-tolmo-logging/log.h"
#include "data/json.h"

namespace tolmo {

namespace {

using enum SettingsEffect;

struct KeyEffects {
    std::string_view key;
    std::uint32_t effects;
};
// Only "mode" adds to what every patch brings about; the other rows keep their keys from being
// logged as unregistered.
constexpr KeyEffects registered_keys[] = {
    {"mode", effects(UpdateCoreConfig, TrayMenu, TrayIcon)},
    {"allow-lan", effects(UpdateCoreConfig)},
    {"secret", effects(UpdateCoreConfig)},
    {"external-controller", effects(UpdateCoreConfig)},
};

std::string debug_key(Value const& key) {
    if (auto const* text = key.text()) return fmt::format("String({:?})", text->view());
    if (key.is_number()) return fmt::format("Number({})", write_json(key));
    return write_json(key);
}

}  // namespace

std::uint32_t core_config_patch_effects(Mapping const& patch) {
    auto all = effects(UpdateCoreConfig);
    for (auto const& entry : patch) {
        auto const& key = entry.key.untagged();
        // Tags are ignored but case is not, so "Secret" misses the row of "secret".
        auto const* row =
            std::ranges::find_if(registered_keys, [&](auto const& row) { return key == Value(row.key); });
        if (row != std::end(registered_keys))
            all |= row->effects;
        else
            log_warn(LogCategory::Config, "Unregistered Brask configuration key {}; reloading configuration",
                     debug_key(key));
    }
    return all;
}

}  // namespace tolmo
