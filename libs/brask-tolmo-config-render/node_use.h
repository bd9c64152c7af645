// What the rules of a configuration use of its nodes. Without rules, the core connects everything directly.
//
//     leaves_nodes_unused({proxies: [{name: hk, type: ss}], rules: ["MATCH,DIRECT"]})     // true
//
// These functions expect lowercase keys.
#pragma once

#include <string_view>

#include "data/name_map.h"
#include "data/value.h"

namespace tolmo {

// What a build tells of a profile.
struct NodeUse {
    bool has_nodes = false;            // in the profile's own text
    bool lacks_rules = false;          // so that lead_rest_to_nodes() has added one
    bool leaves_nodes_unused = false;  // whatever the user's documents add
};

bool leaves_nodes_unused(Mapping const& config);

// The "rule-providers" whose sites would go through a node, but connect directly if the list can't be had: a set that can hold
// other words, too. `rest_is_direct`: whether the last rule connects directly. Other rules behind a list aren't looked at.
NameMap<bool> rule_sets_for_nodes(Mapping const& config, bool rest_is_direct);

// To which the rules lead: a set.
NameMap<bool> targets_of_rules(Mapping const& config);

// For a subscription without rules, as servers send it for the mode "global". What no rule of the user's takes goes through
// its first group that begins with a node, or else through a new group of all nodes. Returns whether it has added that.
// `own_groups` are the user's, who may have made them for a few sites.
bool lead_rest_to_nodes(Mapping& config, std::vector<Value> const& own_groups = {});

}  // namespace tolmo
