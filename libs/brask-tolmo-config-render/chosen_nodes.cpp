#include "brask-tolmo-config-render/chosen_nodes.h"

#include <algorithm>
#include <utility>

#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/proxies.h"
#include "data/core_boolean.h"

namespace tolmo {

namespace {

List const& items_in(Mapping const& config, std::string_view key) {
    static List const none;
    auto const* items = config[key].untagged().list();
    return items ? *items : none;
}

std::optional<Text> name_of(Value const& item) { return core_name(item.untagged()["name"].untagged()); }

// The core makes the same group itself, but one that begins with DIRECT. None if the core would refuse it.
std::optional<Mapping> make_global(Mapping const& config, ChosenNode const& chosen_node) {
    std::vector<Text> members{"DIRECT", "REJECT"};
    for (auto const key : {"proxies", "proxy-groups"})
        for (auto const& item : items_in(config, key)) {
            auto name = name_of(item);
            if (!name || *name == "GLOBAL") return std::nullopt;
            members.push_back(*std::move(name));
        }
    auto const* providers = config["proxy-providers"].untagged().mapping();
    if (members.size() == 2 || (providers && providers->contains("GLOBAL"))) return std::nullopt;
    auto node = chosen_node("GLOBAL");
    if (!node || std::ranges::count(members, *node) == 0) node = default_of_global(members, config);
    return Mapping{{"name", "GLOBAL"},
                   {"type", "select"},
                   {"proxies", List(std::vector<Value>(members.begin(), members.end()))},
                   {"default-selected", *node}};
}

// Named a node that it lacks, a group begins with its first member, and not with the profile's own default.
bool may_have_member(Value const& group, Text const& node) {
    if (has_unnamed_members(group)) return true;
    auto const* members = group["proxies"].untagged().list();
    return members &&
           std::ranges::any_of(*members, [&](Value const& one) { return core_name(one.untagged()) == node; });
}

}  // namespace

void begin_with_chosen_nodes(Mapping& config, ChosenNode const& chosen_node) {
    auto& profile = config.edit_or_add("profile").edit_untagged();
    if (!profile.mapping()) profile = Mapping();
    profile.mapping()->set("store-selected", false);

    auto global = make_global(config, chosen_node);
    auto* const groups = config.edit("proxy-groups");
    auto* const list = groups ? groups->edit_untagged().list() : nullptr;
    if (list)
        for (auto& group : list->edit()) {
            if (group.untagged()["type"].untagged() != "select") continue;
            auto const name = name_of(group);
            auto const node = name ? chosen_node(*name) : std::nullopt;
            if (node && !node->empty() && may_have_member(group.untagged(), *node))
                group.edit_untagged().mapping()->set("default-selected", *node);
        }
    if (global && list) list->append(*std::move(global));
    if (global && !list) config.set("proxy-groups", List::of(*std::move(global)));
}

Text default_of_global(std::vector<Text> const& members, Mapping const& config) {
    auto const is_member = [&](Text const& name) { return std::ranges::count(members, name) > 0; };
    for (auto const& group : items_in(config, "proxy-groups"))
        if (auto const name = name_of(group);
            name && *name != "GLOBAL" && is_member(*name) &&
            !core_boolean(group.untagged()["hidden"].untagged()).value_or(false))
            return *name;
    auto const is_node = [](Text const& name) { return name != "DIRECT" && name != "REJECT"; };
    auto const node = std::ranges::find_if(members, is_node);
    return node == members.end() ? members.front() : *node;
}

}  // namespace tolmo
