// Which member a group uses in which the user chooses ("select"). The core's file, the running core and all that looks at
// a configuration follow this one rule.
//
//     node_of_selector({.names = {"DIRECT", "Tokyo"}}, node_in(chosen, "Main"), "Tokyo")
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "data/value.h"

namespace tolmo {

struct SelectorMembers {
    std::vector<Text> names;
    bool more_may_come = false;  // from lists that the core has yet to load
};

// The node that the user has chosen, else the group's default ("default-selected"), else the first. A node that
// isn't a member counts only if it may still come. Empty if there are no members.
Text node_of_selector(SelectorMembers const& members, std::optional<Text> const& chosen,
                      std::optional<Text> const& preset);

// What the user has chosen in a group.
using ChosenNode = std::function<std::optional<Text>(std::string_view group)>;
// From all choices, by their groups.
std::optional<Text> node_in(std::map<Text, Text> const& nodes, std::string_view group);

// The default of the group GLOBAL: the first group that uses a node. The core itself begins with DIRECT, and the global mode
// would then use no node at all.
Text default_of_global(std::vector<Text> const& members, Mapping const& config,
                       ChosenNode const& chosen_node);

}  // namespace tolmo
