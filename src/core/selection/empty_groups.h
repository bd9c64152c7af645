// Groups whose filters take no node, as after a provider has renamed its nodes, or whose lists of nodes are empty. The core
// connects them directly, unless the group takes none from lists: then it refuses (brask-tolmo-config-render/leave_out_nodes.h).
#pragma once

#include <string_view>
#include <vector>

#include "core/run_state_view.h"
#include "corelink/proxy.h"
#include "data/name_map.h"
#include "data/value.h"

namespace tolmo {

// A set of those to which the rules lead with the groups' present choices. `config` is what the core runs with.
NameMap<bool> groups_in_use(corelink::Groups const& groups, Mapping const& config, std::string_view mode);

// Of those in use.
std::vector<EmptyGroup> find_empty_groups(corelink::Groups const& groups, Mapping const& config,
                                          std::string_view mode);

// Whether a group that takes nodes from lists has none, and so connects directly.
bool has_group_without_nodes(corelink::Groups const& groups, Mapping const& config);

}  // namespace tolmo
