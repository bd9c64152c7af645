// Which node each group of the core shall have: the one that the user has chosen in this profile, else the default.
//
//     for (auto const& group : groups.proxies)
//         if (auto const node = node_for(group, chosen, config)) …
#pragma once

#include "corelink/proxy.h"
#include "data/value.h"

namespace tolmo {

// An empty text if the group shall choose by itself, and nothing if there is nothing to choose: the group spreads its load,
// or its nodes are yet to be loaded. `config` is what the core runs with.
std::optional<Text> node_for(corelink::Proxy const& group, std::optional<Text> const& chosen,
                             Mapping const& config);

// What is chosen in a group now. Empty if it chooses by itself.
Text choice_in(corelink::Proxy const& group);

bool has_member(corelink::Proxy const& group, Text const& name);
corelink::Proxy const* find_group(corelink::Groups const& groups, Text const& name);

// "Main" of the rule "MATCH,Main", which takes what no other rule is about.
std::optional<Text> target_of_match(Value const& rules);

}  // namespace tolmo
