#include "brask-tolmo-config-render/selector_node.h"

#include <algorithm>
#include <ranges>

#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/keys.h"
#include "brask-tolmo-config-render/proxies.h"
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

namespace {

// Whether a group uses something else than a node, as with DIRECT as its first member.
bool begins_without_node(Value const& first, NameMap<Value const*> const& groups, Mapping const& config,
                         ChosenNode const& chosen_node) {
    constexpr int most_steps = 20;
    auto const* group = &first.untagged();
    for (int steps = 0; steps < most_steps; ++steps) {
        auto const members = names_in((*group)["proxies"]);
        if (members.empty()) return false;  // it has nodes that it doesn't name
        auto const& type = (*group)["type"].untagged();
        if (type != "select" && type != "fallback" && std::ranges::any_of(members, is_builtin_target))
            return true;  // the fastest
        auto const own_name = core_name((*group)["name"].untagged()).value_or("");
        auto const name = node_of_selector({members, has_unnamed_members(*group)}, chosen_node(own_name),
                                           core_name((*group)["default-selected"].untagged()));
        if (is_builtin_target(name)) return true;
        auto const* next = groups.find(name);
        if (!next) return direct_nodes(config).contains(name);
        group = *next;
    }
    return false;
}

}  // namespace

Text default_of_global(std::vector<Text> const& members, Mapping const& config,
                       ChosenNode const& chosen_node) {
    constexpr std::size_t most_groups = 20;  // to follow, since each may lead through many others
    NameMap<bool> is_member;                 // there can be thousands of groups
    for (auto const& name : members) is_member[name] = true;
    NameMap<Value const*> groups;
    std::vector<Text> visible;
    for (auto const& group : list_in(config["proxy-groups"]))
        if (auto name = core_name(group.untagged()["name"].untagged()); name && *name != "GLOBAL") {
            groups[*name] = &group.untagged();
            if (is_member.contains(*name) &&
                !core_boolean(group.untagged()["hidden"].untagged()).value_or(false))
                visible.push_back(*std::move(name));
        }
    for (auto const& name : visible | std::views::take(most_groups))
        if (!begins_without_node(**groups.find(name), groups, config, chosen_node)) return name;
    if (!visible.empty()) return visible.front();
    auto const is_node = [](Text const& name) { return name != "DIRECT" && name != "REJECT"; };
    auto const node = std::ranges::find_if(members, is_node);
    return node == members.end() ? members.front() : *node;
}

}  // namespace tolmo
