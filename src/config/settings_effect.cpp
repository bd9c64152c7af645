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
constexpr KeyEffects registered_keys[] = {
    {"mode", effects(UpdateCoreConfig, TrayMenu, TrayIcon)},
    {"allow-lan", effects(UpdateCoreConfig)},
    {"secret", effects(RestartCore)},
    {"external-controller", effects(RestartCore)},
};

std::string debug_key(Value const& key) {
    if (auto const* text = key.text()) return fmt::format("String({:?})", text->view());
    if (key.is_number()) return fmt::format("Number({})", write_json(key));
    return write_json(key);
}

}  // namespace

std::uint32_t core_config_patch_effects(Mapping const& patch) {
    std::uint32_t all = 0;
    bool only_reloads = patch.empty();
    for (auto const& entry : patch) {
        auto const& key = entry.key.untagged();
        auto const* row =
            std::ranges::find_if(registered_keys, [&](auto const& row) { return key == Value(row.key); });
        if (row == std::end(registered_keys)) {
            log_warn(LogCategory::Config, "Unregistered Brask configuration key {}; reloading configuration",
                     debug_key(key));
            all |= effects(UpdateCoreConfig);
            continue;
        }
        all |= row->effects;
        only_reloads |= row->key == "allow-lan";
    }
    if (all & effects(RestartCore)) return effects(RestartCore);
    return only_reloads ? effects(UpdateCoreConfig) : all;
}

}  // namespace tolmo
