#include "core/selection/lost_nodes.h"

#include <algorithm>

#include "brask-tolmo-config-render/rule.h"
#include "brask-tolmo-config-render/targets.h"
#include "core/selection/empty_groups.h"
#include "core/selection/group_nodes.h"
#include "data/content.h"
#include "data/name_map.h"

namespace tolmo {

namespace {

using NodesInUse = NameMap<Text>;  // by their groups

NodesInUse nodes_in_use(corelink::Groups const& groups) {
    NodesInUse nodes;
    for (auto const& group : groups.proxies)
        if (group.now) nodes[group.name] = *group.now;
    return nodes;
}

// What is used behind a group, or `end` if that lies on the way.
Text follow(Text name, Text const& end, NodesInUse const& nodes) {
    constexpr int most_groups = 100;  // in one line; nobody has that many, but a text can
    for (int i = 0; i < most_groups; ++i) {
        auto const* next = nodes.find(name);
        if (name == end || !next) break;
        name = *next;
    }
    return name;
}

// What takes the traffic of a group that is gone. That is the group's own `node` if the traffic still passes it.
Text node_of_the_rest(Text const& node, Mapping const& config, NodesInUse const& nodes,
                      std::string_view mode) {
    auto const begin =
        mode == "global" ? Text("GLOBAL") : target_of_match(config["rules"]).value_or("DIRECT");
    return follow(begin, node, nodes);
}

}  // namespace

bool rest_connects_directly(corelink::Groups const& groups, Mapping const& config) {
    return direct_nodes(config).contains(node_of_the_rest("", config, nodes_in_use(groups), "rule"));
}

std::vector<LostNode> find_lost_nodes(std::map<Text, Text> const& chosen, corelink::Groups const& groups,
                                      Mapping const& config, std::string_view mode) {
    GroupDefaults const defaults(config, chosen);
    auto const nodes = nodes_in_use(groups);
    NameMap<corelink::Proxy const*> by_name;
    for (auto const& group : groups.proxies) by_name[group.name] = &group;
    auto const direct = direct_nodes(config);
    std::vector<LostNode> lost;
    for (auto const& [name, node] : chosen) {
        if (name == "GLOBAL" && mode != "global") continue;  // it decides over nothing then
        auto const* const* found = by_name.find(name);
        auto const* group = found ? *found : nullptr;
        if (group && node_for(*group, node, defaults).value_or(node) == node) continue;
        auto const used = group ? group->now.value_or(node) : node_of_the_rest(node, config, nodes, mode);
        if (used != node)
            lost.push_back({name.str(), node.str(), used.str(), direct.contains(follow(used, "", nodes))});
    }
    // These begin directly now, and the user hasn't chosen that.
    std::vector<LostNode> defaults_lost;
    for (auto const& group : groups.proxies) {
        auto const node = defaults.named_for(group.name);
        if (node && !has_member(group, *node) && !chosen.contains(group.name) &&
            direct.contains(follow(group.name, "", nodes)))
            defaults_lost.push_back({group.name.str(), node->str(), "DIRECT", true});
    }
    std::ranges::sort(defaults_lost, {}, &LostNode::group);  // the core gives them in any order
    if (!defaults_lost.empty()) {
        auto const used = groups_in_use(groups, config, mode);
        for (auto& one : defaults_lost)
            if (used.contains(one.group)) lost.push_back(std::move(one));
    }
    std::ranges::stable_partition(lost, &LostNode::is_direct);
    return lost;
}

}  // namespace tolmo
