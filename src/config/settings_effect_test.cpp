/*
 * Compares the exact effect bits of a few patches, so an effect too many fails just as a missing
 * one does.
 */
#include "config/settings_effect.h"

#include <gtest/gtest.h>

#include "data/yaml.h"

namespace tolmo {
namespace {

using enum SettingsEffect;

TEST(CoreConfigPatch, BringsAboutNoMoreThanItNeeds) {
    // The cases cover a key with tray effects, a tagged key, two unregistered keys and an empty
    // patch.
    for (auto [patch, expected] : std::initializer_list<std::pair<std::string_view, std::uint32_t>>{
             {"{mode: a}", effects(UpdateCoreConfig, TrayMenu, TrayIcon)},
             {"{!tag external-controller: a, allow-lan: true}", effects(UpdateCoreConfig)},
             {"{Secret: a, 5: a}", effects(UpdateCoreConfig)},
             {"{}", effects(UpdateCoreConfig)},
         })
        EXPECT_EQ(core_config_patch_effects(*read_yaml(patch)->mapping()), expected) << patch;
}

}  // namespace
}  // namespace tolmo
