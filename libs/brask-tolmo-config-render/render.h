// Renders the runtime configuration from a profile, its edit layers and the settings.
#pragma once

#include "brask-tolmo-config-render/apply_items.h"
#include "brask-tolmo-config-render/node_use.h"
#include "brask-tolmo-config-render/settings_overlay.h"

namespace tolmo {

// A profile with its edit layers. No slot is null; an unused one holds an item that does nothing.
struct ProfileChainInputs {
    Mapping config{};
    bool is_subscription = false;  // which may not set every key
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
    NodeUse node_use;
    // Keys of the settings that the user's items tried to change, such as "mixed-port" or "tun.stack".
    std::vector<std::string> discarded_keys;
    // Keys that a subscription may not set, and values that can't work here: "listeners", "tun.device: \"a name\"".
    std::vector<std::string> left_out_keys;
    // The top-level keys of the profile and its items, lowercased.
    std::set<std::string> present_keys;
    ItemLogs item_logs;
};

// The settings come after the edit lists and before the merge documents and scripts, which therefore
// see them; their changes to guarded keys are reverted at the end. If the wait ends, scripts are cancelled
// and count as failed, so the caller must discard the result.
RenderResult render_config(RenderInputs inputs, Wait const& wait);

}  // namespace tolmo
