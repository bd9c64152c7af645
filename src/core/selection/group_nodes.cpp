#include "core/selection/group_nodes.h"

#include <algorithm>

#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/keys.h"
#include "brask-tolmo-config-render/proxies.h"
#include "brask-tolmo-config-render/selector_node.h"

namespace tolmo {

namespace {

using corelink::Groups;
using corelink::Proxy;
using corelink::ProxyType;

// The core puts this node into a group whose providers haven't been loaded.
constexpr std::string_view stand_in = "COMPATIBLE";

}  // namespace

GroupDefaults::GroupDefaults(Mapping config, std::map<Text, Text> chosen)
    : config_(std::move(config)), chosen_(std::move(chosen)) {
    // Reads the member, as the parameter of nearly the same name has been moved from. Without a
    // list of groups, no default is named.
    auto const* groups = config_["proxy-groups"].untagged().list();
    for (auto const& group : groups ? *groups : List())
        if (auto node = core_name(group.untagged()["default-selected"].untagged()))
            if (auto name = core_name_of(group)) named_[*std::move(name)] = *std::move(node);
}

std::optional<Text> GroupDefaults::of(Proxy const& group) const {
    if (group.name != "GLOBAL") return named_for(group.name);
    // Needs a group with members, which node_for makes sure of before it asks.
    return default_of_global(*group.all, config_, [&](auto name) { return node_in(chosen_, name); });
}

std::optional<Text> GroupDefaults::named_for(std::string_view group) const {
    auto const* node = named_.find(group);
    return node ? std::optional(*node) : std::nullopt;
}

std::optional<Text> node_for(Proxy const& group, std::optional<Text> const& chosen,
                             GroupDefaults const& defaults) {
    // No answer rather than an empty text: the latter would tell the group to choose by itself and
    // drop the choice before its nodes are there.
    if (!group.all || group.all->empty() || (group.all->size() == 1 && group.all->front() == stand_in))
        return std::nullopt;
    if (group.type == ProxyType::Selector) return node_of_selector({*group.all}, chosen, defaults.of(group));
    // For other types, a chosen node that is gone gives the empty text: with members [a, b], "a"
    // stays "a" and "gone" becomes "".
    return chosen && has_member(group, *chosen) ? chosen : "";
}

std::optional<Text> node_for_stand_in(Proxy const& stand_in, Groups const& groups,
                                      std::map<Text, Text> const& chosen, Mapping const& config) {
    NameMap<bool> has;
    for (auto const& member : stand_in.all.value_or(std::vector<Text>())) has[member] = true;
    NameMap<std::optional<Text>> now;
    for (auto const& group : groups.proxies) now[group.name] = group.now;
    auto const* configured = config["proxy-groups"].untagged().list();
    // The first pass takes the groups with a remembered choice, the second the rest, both in the
    // order of the configuration.
    for (bool const is_chosen : {true, false})
        for (auto const& group : configured ? *configured : List()) {
            auto name = core_name_of(group);
            if (!name || name == stand_in.name || chosen.contains(*name) != is_chosen) continue;
            // Each is followed once: the second time, it would lead to the same.
            while (name && !has.contains(*name)) {
                auto* next = now.find(*name);
                // Taking the node out also ends loops: a group met again leads nowhere. A name
                // that is no group, such as REJECT, ends the path as well.
                name = next ? std::exchange(*next, std::nullopt) : std::nullopt;
            }
            if (name) return name;
        }
    return std::nullopt;
}

Text choice_in(Proxy const& group) {
    // A group that tests its nodes also reports one in `now`, but that is its own finding; just
    // `fixed` tells of a choice.
    return (group.type == ProxyType::Selector ? group.now : group.fixed).value_or("");
}

bool uses_former_node(Proxy const& group) {
    return group.type == ProxyType::URLTest && group.now && !has_member(group, *group.now);
}

bool has_member(Proxy const& group, Text const& name) {
    return group.all && std::ranges::count(*group.all, name) > 0;
}

// The result points into `groups`, and is null if there is no such group.
Proxy const* find_group(Groups const& groups, Text const& name) {
    auto const group = std::ranges::find(groups.proxies, name, &Proxy::name);
    return group == groups.proxies.end() ? nullptr : &*group;
}

}  // namespace tolmo
