// Chosen nodes that are gone: an update of the profile has brought others, or none for the group. They stay chosen, and are
// used again once they are back; that of a group that is gone only until the user's next choice. Also the default of a group
// that connects directly without it.
//
//     for (auto const& [group, node, used] : find_lost_nodes(chosen, groups, config, "rule"))
//         log_warn(category, "{} has lost {} and uses {}", group, node, used);
#pragma once

#include <map>

#include "core/run_state_view.h"
#include "corelink/proxy.h"
#include "data/value.h"

namespace tolmo {

// `chosen` has the nodes by their groups, `config` is what the core runs with. Those whose traffic now goes out directly come
// first: of a long list, a user may read only the beginning.
std::vector<LostNode> find_lost_nodes(std::map<Text, Text> const& chosen, corelink::Groups const& groups,
                                      Mapping const& config, std::string_view mode);

// Whether what no rule is about connects directly now in the mode "rule".
bool rest_connects_directly(corelink::Groups const& groups, Mapping const& config);

}  // namespace tolmo
