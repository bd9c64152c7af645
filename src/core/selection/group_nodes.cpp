#include "core/selection/group_nodes.h"

#include <algorithm>

#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/rule.h"
#include "brask-tolmo-config-render/selector_node.h"

namespace tolmo {

namespace {

using corelink::Groups;
using corelink::Proxy;
using corelink::ProxyType;

// The core puts this node into a group whose providers haven't been loaded.
constexpr std::string_view stand_in = "COMPATIBLE";

std::optional<Text> default_of(Proxy const& group, Mapping const& config) {
    if (group.name == "GLOBAL") return default_of_global(*group.all, config);
    auto const* configured = config["proxy-groups"].untagged().list();
    for (auto const& one : configured ? *configured : List())
        if (core_name(one.untagged()["name"].untagged()) == group.name)
            return core_name(one.untagged()["default-selected"].untagged());
    return std::nullopt;
}

}  // namespace

std::optional<Text> node_for(Proxy const& group, std::optional<Text> const& chosen, Mapping const& config) {
    if (!group.all || group.all->empty() || (group.all->size() == 1 && group.all->front() == stand_in))
        return std::nullopt;
    bool const is_selector = group.type == ProxyType::Selector;
    if (!is_selector && group.type != ProxyType::URLTest && group.type != ProxyType::Fallback)
        return std::nullopt;
    if (is_selector) return node_of_selector({*group.all}, chosen, default_of(group, config));
    return chosen && has_member(group, *chosen) ? chosen : "";
}

Text choice_in(Proxy const& group) {
    return (group.type == ProxyType::Selector ? group.now : group.fixed).value_or("");
}

bool has_member(Proxy const& group, Text const& name) {
    return group.all && std::ranges::count(*group.all, name) > 0;
}

Proxy const* find_group(Groups const& groups, Text const& name) {
    auto const group = std::ranges::find(groups.proxies, name, &Proxy::name);
    return group == groups.proxies.end() ? nullptr : &*group;
}

std::optional<Text> target_of_match(Value const& rules) {
    auto const* list = rules.untagged().list();
    if (!list) return std::nullopt;
    for (auto const& rule : *list) {  // the core never reaches a second one
        auto const* text = rule.untagged().text();
        if (auto const parts = text ? parse_rule(*text, true) : Rule(); parts.type == "MATCH")
            return parts.target;
    }
    return std::nullopt;
}

}  // namespace tolmo
