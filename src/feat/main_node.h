// Whether a failure may lie at the node that carries most of the user's traffic.
//
//     if (!downloaded && is_main_node_dead(config, core, wait)) return fail("the node in use doesn't answer");
#pragma once

#include "corelink/mihomo.h"

namespace tolmo {

class Config;

// Tests the node that carries what no single rule is about; in global mode, that of "GLOBAL". False if that traffic
// goes directly, or if the core can't tell. Takes up to five seconds for a dead node.
bool is_main_node_dead(Config const& config, corelink::Mihomo const& core, Wait const& wait);

}  // namespace tolmo
