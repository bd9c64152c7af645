// What to do about the nodes that a profile remembers for its groups, judging by what the core reports.
// These are the decisions alone; nothing here asks the core or changes the profile.
//
// A choice stays until the user makes another one, whether the profile has the node or not. Only that of a group which
// two reports in a row lack is forgotten, since the core loads some things only after its start.
//
//     auto const plan = build_selected_nodes_plan(selected, nullptr, proxies);
//     for (auto const& [group, node] : plan.activations) …
#pragma once

#include "brask-tolmo-profile/profiles.h"
#include "core/run_state_view.h"
#include "corelink/proxy.h"

namespace tolmo {

struct NodeActivation {
    Text group;
    Text node;

    static constexpr auto fields = std::array{
        field<&NodeActivation::group>("group"),
        field<&NodeActivation::node>("node"),
    };
};

struct SelectedNodesPlan {
    std::vector<PrfSelected> selected;        // to remember from now on
    std::vector<NodeActivation> activations;  // to send to the core
    std::vector<LostNode> lost;               // chosen, but not among the group's nodes
    std::size_t repaired_count = 0;           // how many records were dropped

    static constexpr auto fields = std::array{
        field<&SelectedNodesPlan::selected>("selected"),
        field<&SelectedNodesPlan::activations>("activations"),
        field<&SelectedNodesPlan::lost>("lost"),
        field<&SelectedNodesPlan::repaired_count>("repaired_count"),
    };
};

// `earlier` is a report from the same run, or null.
SelectedNodesPlan build_selected_nodes_plan(std::vector<PrfSelected> const& selected,
                                            corelink::Proxies const* earlier,
                                            corelink::Proxies const& newest);
// Whether a second report is needed before a group or node counts as gone.
bool plan_needs_confirmation(std::vector<PrfSelected> const& selected, corelink::Proxies const& proxies);

// The node for a group in which nobody has chosen, by group: "default-selected", or the first that the profile lists.
using DefaultNodes = std::map<Text, Text>;
DefaultNodes default_nodes(Mapping const& config);
// What such a group uses: the profile's default, or the first member if that isn't there.
Text default_node_of(Text const& name, corelink::Proxy const& group, DefaultNodes const& defaults);
// The same for all groups, to be compared with later defaults. The text is empty for a group whose nodes are still
// missing: it will use a node that was chosen in another profile.
DefaultNodes defaults_in_use(DefaultNodes nodes, corelink::Proxies const& proxies);
// Whether the group goes on with such a node, which nobody has chosen in this profile.
bool uses_default(Text const& name, corelink::Proxy const& group, DefaultNodes const& in_use);

// The core keeps choices by a group's name, also those made in another profile. This takes them back: the default node
// for a Selector, and none for a group that can choose by itself. GLOBAL, if it was chosen in, gets what it has in the
// global mode. A group that has its remembered node isn't listed.
struct ChoiceReset {
    Text group;
    std::optional<Text> node;
};
std::vector<ChoiceReset> choices_of_other_profiles(std::vector<PrfSelected> const& selected,
                                                   DefaultNodes const& defaults,
                                                   corelink::Proxies const& proxies);

bool has_member(corelink::Proxy const& group, std::optional<Text> const& node);

bool is_at_global_default(corelink::Proxy const& global);

// What "GLOBAL" should use in place of its built-in default, with which everything or nothing would go
// through the core. None if the user has chosen already, or there is nothing better.
std::optional<Text> pick_global_mode_node(corelink::Proxies const& proxies);

// What the core has accepted in this run, by group. It isn't sent again.
using AppliedActivations = std::map<Text, Text>;
bool activation_not_yet_applied(AppliedActivations const& applied, NodeActivation const& activation);

}  // namespace tolmo
