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

// By itself, the core connects a group directly while that has no nodes, as when its "filter" takes none. This makes such
// a group refuse connections. One that waits for a list may have to download it through itself, so it can use another node, or
// stays as it is.
enum class ForLists : std::uint8_t { Nothing, AnyNode };
void fill_empty_groups(Mapping& config, ForLists for_lists);

// In a group that tests all nodes, one that connects directly would always be the fastest, and take all that goes through the
// group.
void keep_direct_nodes_from_tests(Mapping& config);

}  // namespace tolmo
