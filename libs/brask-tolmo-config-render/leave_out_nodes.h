// Takes nodes out of a configuration, such as those that this core refuses. Nothing that led to them goes out directly:
// groups go on with their other nodes, and whatever else names such a node is refused.
//
//     leave_out_nodes(config, {12, 40})     // places in "proxies"
#pragma once

#include <set>

#include "data/value.h"

namespace tolmo {

// Expects lowercase keys. Returns false, and changes nothing, if no node would be left.
bool leave_out_nodes(Mapping& config, std::set<std::size_t> const& places);

}  // namespace tolmo
