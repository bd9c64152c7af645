// Whether a configuration has nodes, but sends nothing through them in the mode "rule". So does a subscription without
// rules, as a server may send by mistake, or one that was cut off before them: then everything connects directly.
//
//     leaves_nodes_unused({proxies: [{name: hk, type: ss}], rules: ["MATCH,DIRECT"]})     // true
#pragma once

#include "data/value.h"

namespace tolmo {

// Expects lowercase keys.
bool leaves_nodes_unused(Mapping const& config);

}  // namespace tolmo
