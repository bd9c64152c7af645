// The nodes and groups to which rules can lead.
//
//     Targets const targets(config);
//     if (targets.begins_with_node("Auto")) …
//
// The core refuses groups that lead into each other in a circle, but these are looked at before it does.
#pragma once

#include <string_view>
#include <vector>

#include "brask-tolmo-config-render/selector_node.h"
#include "data/name_map.h"
#include "data/value.h"

namespace tolmo {

inline constexpr std::string_view node_types_without_server[] = {"direct", "reject", "dns", "rematch"};

class Targets {
public:
    // Expects lowercase keys, and the configuration must outlast this.
    explicit Targets(Mapping const& config);

    bool is_taken(std::string_view name) const { return nodes_.contains(name) || groups_.contains(name); }
    std::vector<Text> nodes() const;  // which lead elsewhere than a direct connection

    // These, and the groups that may choose one, as a set. Looks at each member of each group once.
    NameMap<bool> leading_to_nodes() const;
    // Whether it uses one with these choices of the user's. False also for what takes long to follow.
    bool begins_with_node(
        Text const& name, ChosenNode const& chosen_node = [](auto) { return std::nullopt; }) const;

private:
    NameMap<bool> nodes_;               // a set
    std::vector<Text> applying_rules_;  // nodes that apply all rules anew
    NameMap<Value const*> groups_;
};

// Whether a configuration has such nodes, or lists that may hold some.
bool has_nodes(Mapping const& config);

// DIRECT and the nodes that have neither a server nor an interface of their own, as a set.
NameMap<bool> direct_nodes(Mapping const& config);
// Whether this node connects directly, but through an interface that it names, as that of a VPN.
bool has_own_interface(Value const& node);

// The names in a list of group members.
std::vector<Text> names_in(Value const& list);

}  // namespace tolmo
