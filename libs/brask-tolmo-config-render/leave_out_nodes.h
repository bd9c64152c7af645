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

// A group connects directly while it has no nodes, as when all with the names that its "filter" takes are left out or have got
// others. Now it refuses. One that waits for a list may have to download it through itself, so that uses another node instead.
void fill_empty_groups(Mapping& config);

}  // namespace tolmo
