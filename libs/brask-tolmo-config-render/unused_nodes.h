// Whether a configuration sends anything through its nodes in the mode "rule". Without rules, the core connects everything
// directly.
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

// Whether something may connect directly without this set of "rule-providers" that goes through a node with it.
bool sends_through_nodes(Mapping const& config, std::string_view rule_set);

// To which the rules lead: a set.
NameMap<bool> targets_of_rules(Mapping const& config);

// For a subscription without rules, as servers send it for the mode "global". What no rule of the user's takes goes through
// the first group that begins with a node, or else through a new group of all nodes. Returns whether it has added that.
bool lead_rest_to_nodes(Mapping& config);

}  // namespace tolmo
