// From a profile's configuration and everything that is laid over it to what the core runs with.
#pragma once

#include "brask-tolmo-config-render/apply_items.h"
#include "brask-tolmo-config-render/settings_overlay.h"

namespace tolmo {

// A profile with what the user lays over it. Every slot holds an item, if only one that does nothing.
struct ProfileChainInputs {
    Mapping config{};
    ChainItemHandle profile_merge, profile_script, profile_rules, profile_proxies, profile_groups;
    ChainItemHandle global_merge, global_script;
    std::string profile_name{};

    // An empty profile and items that do nothing.
    ProfileChainInputs();
};

struct RenderInputs {
    ProfileChainInputs profile{};
    Mapping base_config{};
    Listeners listeners{};
    bool enable_tun_mode = false;
    bool enable_builtin_enhanced = true;
    std::optional<Mapping> dns_override{};
};

struct RenderResult {
    Mapping config;
    // Keys of the settings that the user's items tried to change, such as "mixed-port" or "tun.stack".
    std::vector<std::string> discarded_keys;
    // The top-level keys, in small letters, that the profile and its items brought.
    std::set<std::string> present_keys;
    ItemLogs item_logs;
};

// The settings come after the edit lists and before the merge documents and scripts, which therefore
// see them; what those write over guarded keys is undone at the end. When the wait ends, scripts are cut
// off and count as failed: what comes out then is of no use.
RenderResult render_config(RenderInputs inputs, Wait const& wait);

}  // namespace tolmo
