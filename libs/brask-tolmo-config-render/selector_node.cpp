#include "brask-tolmo-config-render/selector_node.h"

#include <algorithm>
#include <ranges>

#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/targets.h"
#include "data/content.h"
#include "data/core_boolean.h"
#include "data/name_map.h"

namespace tolmo {

Text node_of_selector(SelectorMembers const& members, std::optional<Text> const& chosen,
                      std::optional<Text> const& preset) {
    for (auto const* node : {&chosen, &preset})
        if (*node && !(*node)->empty() &&
            (members.more_may_come || std::ranges::count(members.names, **node) > 0))
            return **node;
    return members.names.empty() ? Text() : members.names.front();
}

std::optional<Text> node_in(std::map<Text, Text> const& nodes, std::string_view group) {
    auto const found = nodes.find(Text(group));
    return found == nodes.end() ? std::nullopt : std::optional(found->second);
}

Text default_of_global(std::vector<Text> const& members, Mapping const& config,
                       ChosenNode const& chosen_node) {
    constexpr std::size_t most_groups = 20;  // to follow, since each may lead through many others
    NameMap<bool> is_member;                 // there can be thousands of groups
    for (auto const& name : members) is_member[name] = true;
    std::vector<Text> visible;
    for (auto const& group : list_in(config["proxy-groups"]))
        if (auto name = core_name_of(group);
            name && *name != "GLOBAL" && is_member.contains(*name) &&
            !core_boolean(group.untagged()["hidden"].untagged()).value_or(false))
            visible.push_back(*std::move(name));
    Targets const targets(config);
    for (auto const& name : visible | std::views::take(most_groups))
        if (targets.begins_with_node(name, chosen_node)) return name;
    if (!visible.empty()) return visible.front();
    auto const is_node = [](Text const& name) { return name != "DIRECT" && name != "REJECT"; };
    auto const node = std::ranges::find_if(members, is_node);
    return node == members.end() ? members.front() : *node;
}

}  // namespace tolmo
