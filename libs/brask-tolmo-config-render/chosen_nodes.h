// The core's file names the nodes that the groups begin with: those that the user has chosen in this profile. So the
// first connection already goes the right way. The core's own memory would do for one profile only: it knows nodes by the
// group's name alone.
//
//     begin_with_chosen_nodes(config, [&](auto group) { return node_in(chosen, group); });
#pragma once

#include "brask-tolmo-config-render/selector_node.h"
#include "data/value.h"

namespace tolmo {

// Only for groups in which the user alone chooses: the core has no such setting for the others.
void begin_with_chosen_nodes(Mapping& config, ChosenNode const& chosen_node);

}  // namespace tolmo
