/*
 * Removes nodes by their places in "proxies" and rewrites what led to them. leave_out_nodes works
 * on a copy and assigns it at the end, so returning false leaves the configuration as it was. The
 * steps build on each other: groups drop the nodes, those that may end up empty get a fallback,
 * and only then does mark_named look for names still in use, each of which becomes a hidden group
 * that rejects.
 */
#include "brask-tolmo-config-render/leave_out_nodes.h"

#include <algorithm>
#include <ranges>
#include <vector>

#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/proxies.h"
#include "brask-tolmo-config-render/targets.h"
#include "data/content.h"
#include "data/core_boolean.h"
#include "data/name_map.h"

namespace tolmo {

namespace {

using Names = NameMap<bool>;  // whether anything still names the node

// Marks what is named anywhere, as in "DOMAIN,a.example,HK 01", "https://dns.example#HK 01&h3=true" or a "dialer-proxy".
void mark_named(Mapping const& config, Names& names) {
    // A stack of pointers replaces recursion; they stay valid because the configuration isn't
    // changed meanwhile. Only values are looked at, not keys. Any text equal to a name counts,
    // even if it is no reference, which costs no more than an unused hidden group.
    std::vector<Value const*> open;
    for (auto const& [_, value] : config) open.push_back(&value);
    while (!open.empty()) {
        auto const& value = open.back()->untagged();
        open.pop_back();
        if (auto const* list = value.list())
            for (auto const& item : *list) open.push_back(&item);
        if (auto const* mapping = value.mapping())
            for (auto const& [_, item] : *mapping) open.push_back(&item);
        auto const name = core_name(value);
        if (!name) continue;
        // The whole text is tried before its parts, since a node's name may itself contain a
        // comma, "#" or "&".
        if (auto* named = names.find(*name)) *named = true;
        for (std::string_view rest = *name; !rest.empty();) {
            auto const part = rest.substr(0, rest.find_first_of(",#&"));
            rest.remove_prefix(std::min(part.size() + 1, rest.size()));
            auto const first = part.find_first_not_of(' ');
            if (first == part.npos) continue;
            if (auto* named = names.find(part.substr(first, part.find_last_not_of(' ') + 1 - first)))
                *named = true;
        }
    }
}

bool chooses_first(Value const& group) {
    auto const& type = group["type"].untagged();
    return type == "select" || type == "fallback";
}

// What may stand in a group's list in place of `all`. The names of left out nodes may stay there: they refuse everything.
std::vector<Text> members_without(Names const& left_out, std::vector<Text> const& all, Value const& group,
                                  Targets const& targets) {
    auto const is_left_out = [&](Text const& name) { return left_out.contains(name); };
    auto const begins_with_node = [&](Text const& name) { return targets.begins_with_node(name); };
    auto rest = all;
    std::erase_if(rest, is_left_out);
    // The group still leads to a node without the left out ones, so dropping them is enough: a
    // select of [bad, a, DIRECT] becomes [a, DIRECT].
    if (auto const name = core_name_of(group); name && begins_with_node(*name)) return rest;
    auto const preset = core_name(group["default-selected"].untagged());
    // A preset counts only if the group lists it. Otherwise the front does, which exists because
    // the caller passes only groups that list a left out node.
    auto const first = preset && std::ranges::count(all, *preset) ? *preset : all.front();
    if (chooses_first(group) && !is_left_out(first)) return all;  // it begins with DIRECT by intention
    if (group["type"].untagged() == "select") {
        // [bad, DIRECT, b, a] becomes [b, DIRECT, a]: the node moves to the front and the others
        // keep their order. If there is none, the list stays whole, so that [bad, DIRECT] still
        // begins with the refused name.
        auto const node = std::ranges::find_if(rest, begins_with_node);
        if (node == rest.end()) return all;
        std::rotate(rest.begin(), node, node + 1);
        return rest;
    }
    // A group that tests its members would soon choose DIRECT, since the others don't answer.
    std::erase_if(rest, std::not_fn(begins_with_node));
    if (!rest.empty()) return rest;
    // No member leads to a node, so only the left out names stay: a url-test of [bad, DIRECT]
    // becomes [bad].
    rest = all;
    std::erase_if(rest, std::not_fn(is_left_out));
    return rest;
}

void take_from_groups(Mapping& config, Names const& left_out) {
    auto const groups = list_in(config["proxy-groups"]);
    auto const is_left_out = [&](Value const& member) {
        auto const name = core_name(member.untagged());
        return name && left_out.contains(*name);
    };
    auto const names_any = [&](Value const& group) {
        auto const* members = group.untagged()["proxies"].untagged().list();
        return members && std::ranges::any_of(*members, is_left_out);
    };
    if (std::ranges::none_of(groups, names_any)) return;
    // Two passes, because a group may name others further down: Targets has to see all groups
    // without the left out nodes before any list is settled. Thus [bad, Only, a] becomes [a, Only]
    // if Only lists just bad.
    auto shorter = groups;
    for (auto& group : shorter.edit())
        if (names_any(group))
            std::erase_if(group.edit_untagged().mapping()->edit("proxies")->edit_untagged().list()->edit(),
                          is_left_out);
    auto without = config;
    without.set("proxy-groups", shorter);
    Targets const targets(without);
    for (std::size_t i = 0; i < groups.size(); ++i) {
        if (!names_any(groups[i])) continue;
        auto const members = members_without(left_out, names_in(groups[i].untagged()["proxies"]),
                                             groups[i].untagged(), targets);
        auto& group = *shorter.edit()[i].edit_untagged().mapping();
        group.set("proxies", List(std::vector<Value>(members.begin(), members.end())));
        // The preset may name a member that has just gone, so it stays only if the new list has
        // it.
        if (auto const preset = core_name(group["default-selected"].untagged());
            preset && !std::ranges::count(members, *preset))
            group.remove_in_order("default-selected");
    }
    config.set("proxy-groups", std::move(shorter));
}

}  // namespace

void fill_empty_groups(Mapping& config, ForLists for_lists) {
    bool const has_lists = !mapping_in(config["proxy-providers"]).empty();
    auto const takes_lists = [&](Value const& group) {
        return has_lists && (has_any(group["use"]) || has_any(group["include-all"]) ||
                             has_any(group["include-all-providers"]));
    };
    auto const may_be_empty = [&](Value const& group) {
        auto const* members = group["proxies"].untagged().list();
        return (members && members->empty()) || has_any(group["include-all"]) ||
               has_any(group["include-all-proxies"]) ||
               (!takes_lists(group) &&
                !(group["exclude-filter"].is_null() && group["exclude-type"].is_null()));
    };
    std::optional<Text> node;
    if (has_lists && for_lists == ForLists::AnyNode) {
        Targets const targets(config);
        // Takes the first node that connects by itself; one with a "dialer-proxy" needs another
        // proxy first.
        for (auto const& one : list_in(config["proxies"]))
            if (auto name = core_name_of(one); !node && name && targets.begins_with_node(*name) &&
                                               one.untagged()["dialer-proxy"].untagged().is_null())
                node = std::move(name);
    }
    // A fallback that the group already has is kept. Groups that take lists get `node`, which is
    // unset with ForLists::Nothing, and then no key is added.
    auto const fallback_of = [&](Value const& group) {
        return !may_be_empty(group) || !group["empty-fallback"].is_null() ? std::nullopt
               : takes_lists(group)                                       ? node
                                                                          : std::optional<Text>("REJECT");
    };
    auto const lacks_fallback = [&](Value const& group) { return fallback_of(group.untagged()).has_value(); };
    // Past this check at least one group exists, so the pointers followed below are not null.
    if (std::ranges::none_of(list_in(config["proxy-groups"]), lacks_fallback)) return;
    for (auto& group : config.edit("proxy-groups")->edit_untagged().list()->edit())
        if (auto fallback = fallback_of(group.untagged()))
            group.edit_untagged().mapping()->set("empty-fallback", *std::move(fallback));
}

bool leave_out_nodes(Mapping& config, std::set<std::size_t> const& places) {
    auto const& all = list_in(config["proxies"]);
    List kept;
    Names kept_names, left_out;
    for (std::size_t i = 0; i < all.size(); ++i) {
        if (places.contains(i)) continue;
        kept.append(all[i]);
        if (auto name = core_name_of(all[i])) kept_names[*std::move(name)];
    }
    // Places past the end are ignored. A name that a kept node shares isn't left out, since
    // whatever uses it still reaches that node.
    for (auto const place : places)
        if (auto name = place < all.size() ? core_name_of(all[place]) : std::nullopt;
            name && !kept_names.contains(*name))
            left_out[*std::move(name)];
    auto rest = config;
    rest.set("proxies", std::move(kept));
    if (places.empty() || !has_nodes(rest)) return false;

    take_from_groups(rest, left_out);
    fill_empty_groups(rest, ForLists::AnyNode);
    mark_named(rest, left_out);
    auto groups = list_in(rest["proxy-groups"]);
    // The group takes over the node's name, so whatever still refers to it is found and rejected.
    for (auto const& [name, is_named] : left_out)
        if (is_named)
            groups.append(Mapping{
                {"name", name}, {"type", "select"}, {"proxies", List::of("REJECT")}, {"hidden", true}});
    if (!groups.empty()) rest.set("proxy-groups", std::move(groups));
    config = std::move(rest);
    return true;
}

}  // namespace tolmo
