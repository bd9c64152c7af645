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

// What a group that takes nodes from lists uses while it has none. It may have to download its list through itself.
enum class ForLists : std::uint8_t { Nothing, AnyNode };
// By itself, the core connects a group directly while that has no nodes, as when its "filter" takes none. This makes all others
// refuse connections.
void fill_empty_groups(Mapping& config, ForLists for_lists);

}  // namespace tolmo
