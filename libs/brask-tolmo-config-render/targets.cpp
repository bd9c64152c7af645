/*
 * Sorts the named proxies of a configuration into nodes that lead elsewhere and nodes that apply
 * the rules anew, and follows the groups in two directions. leading_to_nodes() climbs from the
 * nodes to the groups that have them, and begins_with_node() descends from a target through the
 * members in use. Both walk with a list of open names instead of recursion and mark the names they
 * have met, so groups that name each other can't keep them going.
 */
#include "brask-tolmo-config-render/targets.h"

#include <algorithm>
#include <utility>

#include "base/work_limit.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/proxies.h"
#include "brask-tolmo-config-render/selector_node.h"
#include "data/content.h"

namespace tolmo {

namespace {

// Whether this node has a server, or an interface of its own, which may be that of a VPN.
bool leads_elsewhere(Value const& node) {
    // Both the node and its type may carry a YAML tag, so both are untagged. Without a type that
    // is text the answer is no.
    auto const* type = node.untagged()["type"].untagged().text();
    return type &&
           (std::ranges::count(node_types_without_server, type->view()) == 0 || has_own_interface(node));
}

constexpr std::string_view any_node = "";  // in place of members that aren't named

// Items without a usable name are skipped. The item is passed by reference into the list, which
// lets the constructor keep pointers to groups.
void for_each_named(Value const& list, auto const& add) {
    for (auto const& item : list_in(list))
        if (auto name = core_name_of(item)) add(*std::move(name), item.untagged());
}

// What a group uses: one member, or any of them. Those from downloaded lists have no names yet.
std::vector<Text> members_in_use(Value const& group, std::optional<Text> const& chosen) {
    // Only "select" and "fallback" narrow the members down to one. Every other type returns all
    // names, since the core may use each of them.
    auto members = names_in(group["proxies"]);
    auto const& type = group["type"].untagged();
    if (members.empty() || (type != "select" && type != "fallback")) return members;
    auto node = node_of_selector({members, has_unnamed_members(group)}, chosen,
                                 core_name(group["default-selected"].untagged()));
    // The selector may answer with something that isn't a named member. The list is empty then,
    // and the caller goes by whether the group has unnamed members.
    return std::ranges::count(members, node) > 0 ? std::vector{std::move(node)} : std::vector<Text>();
}

}  // namespace

Targets::Targets(Mapping const& config) {
    std::vector<Text> with_interface;  // the last to be used, since it needn't be a VPN's
    for_each_named(config["proxies"], [&](Text name, Value const& node) {
        // A "rematch" node is kept only here: it isn't "direct", and its type is among those
        // without a server, so neither branch below takes it.
        if (node["type"].untagged() == "rematch") applying_rules_.push_back(name);
        if (has_own_interface(node))
            with_interface.push_back(std::move(name));
        else if (leads_elsewhere(node))
            nodes_[std::move(name)] = true;
    });
    for (auto const& name : with_interface) nodes_[name] = true;
    for_each_named(config["proxy-groups"],
                   [&](Text name, Value const& group) { groups_[std::move(name)] = &group; });
}

NameMap<bool> Targets::leading_to_nodes() const {
    auto open = applying_rules_;  // these lead to a node, and so do the groups that have them
    open.insert(open.end(), {"GLOBAL", any_node});
    NameMap<std::vector<Text>> parents;
    // Turns the membership around, from each member to the groups that have it. With the node hk,
    // Auto: [hk] and Main: [Auto, DIRECT], Auto is opened at once for its node, and parents[Auto]
    // = [Main] then brings in Main.
    for (auto const& [name, group] : groups_) {
        auto members = names_in((*group)["proxies"]);
        if (members.empty() || has_unnamed_members(*group)) members.push_back(any_node);
        bool has_node = false;
        for (auto& member : members) {
            bool const is_node = nodes_.contains(member);
            has_node |= is_node;
            // Of the many thousand members, most are nodes, whose other groups don't matter.
            if (is_node && !groups_.contains(member)) continue;
            parents[std::move(member)].push_back(name);
        }
        if (has_node) open.push_back(name);
    }
    NameMap<bool> leading;
    while (!open.empty()) {
        auto const name = std::move(open.back());
        open.pop_back();
        // The mark is set and its former value read in one step. A name that was reached twice, or
        // through a circle, is dropped here.
        if (std::exchange(leading[name], true)) continue;
        if (auto const* more = parents.find(name)) open.insert(open.end(), more->begin(), more->end());
    }
    // The nodes were never opened, since their groups were found directly, so they join the set
    // only now.
    for (auto const& [name, _] : nodes_) leading[name] = true;
    return leading;
}

std::vector<Text> Targets::nodes() const {
    std::vector<Text> names;
    for (auto const& [name, _] : nodes_) names.push_back(name);
    return names;
}

// Everything in use must end at a node. A url-test group of hk and DIRECT gives false, because
// DIRECT is neither in nodes_ nor a group.
bool Targets::begins_with_node(Text const& target, ChosenNode const& chosen_node) const {
    int steps = 0;
    bool has_node = false;
    NameMap<bool> followed;  // a set
    for (std::vector<Text> open{target}; !open.empty();) {
        auto const name = std::move(open.back());
        open.pop_back();
        // Meeting a name again decides nothing. A circle of groups without any node therefore ends
        // with has_node still false.
        if (std::exchange(followed[name], true)) continue;
        if (nodes_.contains(name)) {
            has_node = true;
            continue;
        }
        auto const* group = groups_.find(name);
        // Only groups count as steps, and the 101st ends the search with false.
        if (!group || ++steps > 100) return false;
        auto members = members_in_use(**group, chosen_node(name));
        if (members.empty() && !has_unnamed_members(**group)) return false;
        // No name but unnamed members: these are taken for nodes.
        has_node |= members.empty();
        std::ranges::move(members, std::back_inserter(open));
    }
    return has_node;
}

bool has_nodes(Mapping const& config) {
    return !mapping_in(config["proxy-providers"]).empty() ||
           std::ranges::any_of(list_in(config["proxies"]), leads_elsewhere);
}

NameMap<bool> direct_nodes(Mapping const& config) {
    NameMap<bool> nodes;
    nodes["DIRECT"] = true;
    for_each_named(config["proxies"], [&](Text name, Value const& node) {
        if (!leads_elsewhere(node)) nodes[std::move(name)] = true;
    });
    return nodes;
}

bool has_own_interface(Value const& node) {
    return node.untagged()["type"].untagged() == "direct" &&
           !text_in(node.untagged()["interface-name"]).empty();
}

std::vector<Text> names_in(Value const& list) {
    std::vector<Text> names;
    auto const& items = list_in(list);
    // The whole list is charged before the loop, also for items that turn out to have no name.
    spend_work(items.size());
    for (auto const& item : items)
        if (auto name = core_name(item.untagged())) names.push_back(*std::move(name));
    return names;
}

}  // namespace tolmo
