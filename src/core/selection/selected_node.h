// Remembering which node the user has chosen in a group, for the current profile. Without one there is
// nothing to remember it for.
//
//     TRY(save_selected_node(config, activator, events, wait, "Auto", "Tokyo"));
#pragma once

#include "config/config.h"
#include "core/notify/page_events.h"
#include "core/selection/selected_nodes_activator.h"

namespace tolmo {

Result<> save_selected_node(Config& config, SelectedNodesActivator& activator, PageEvents& events,
                            Wait const& wait, std::string_view group, std::string_view node);
// The group chooses by itself again.
Result<> clear_selected_node(Config& config, SelectedNodesActivator& activator, PageEvents& events,
                             Wait const& wait, std::string_view group);

}  // namespace tolmo
