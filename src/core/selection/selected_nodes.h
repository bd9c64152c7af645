// The nodes that the user has chosen in the groups, as the current profile remembers them. Without a current
// profile, nothing is remembered.
//
//     TRY(selected_nodes.save_selected_node(wait, "Auto", "Tokyo"));
#pragma once

#include "config/config.h"
#include "core/notify/page_events.h"
#include "core/selection/selected_nodes_activator.h"

namespace tolmo {

class SelectedNodes {
public:
    struct Needs {
        Config& config;
        SelectedNodesActivator& activator;
        PageEvents& events;
    };
    explicit SelectedNodes(Needs needs) : needs_(needs) {}

    // For a choice that the core gets first.
    auto begin_choice() { return needs_.activator.begin_choice(); }
    Result<> save_selected_node(Wait const& wait, std::string const& group, std::string const& node);
    // The group chooses by itself again.
    Result<> clear_selected_node(Wait const& wait, std::string const& group);

private:
    using Records = std::optional<std::vector<PrfSelected>>;
    Result<> edit_selected(Wait const& wait, std::function<bool(Records&)> const& edit);

    Needs const needs_;
};

}  // namespace tolmo
