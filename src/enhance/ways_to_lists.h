// How the core asks for a list while an earlier one stands in for it (core/manager/moved_lists.h).
//
//     add_ways_to_awaited_lists(config, chosen_node);
//
// The rules may lead through the nodes of the earlier list, which can end at any moment, as in a plan that was renewed. So the
// core asks directly and through the nodes in turn, until the list has come.
#pragma once

#include <chrono>
#include <filesystem>

#include "brask-tolmo-config-render/selector_node.h"

namespace tolmo {

// The time of the file of a list that stands in.
inline std::filesystem::file_time_type const time_of_stand_in =
    std::filesystem::file_time_type::clock::from_sys(std::chrono::sys_seconds());

// Leaves lists alone for which the profile names a way.
void add_ways_to_awaited_lists(Mapping& config, ChosenNode const& chosen_node);

}  // namespace tolmo
