/*
 * Writes chosen nodes into a configuration, so that its select groups begin with them. Each named
 * select group for which chosen_node gives a node gets a new "default-selected", and a GLOBAL
 * group is added where one can be made. All changes are made in place.
 */
#include "brask-tolmo-config-render/chosen_nodes.h"

#include <algorithm>
#include <utility>

#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/missing_geo_data.h"
#include "brask-tolmo-config-render/proxies.h"
#include "brask-tolmo-config-render/selector_node.h"
#include "brask-tolmo-config-render/targets.h"
#include "data/content.h"

namespace tolmo {

namespace {

// The core makes the same group itself, but one that begins with DIRECT. None if the core would refuse it.
std::optional<Mapping> make_global(Mapping const& config, ChosenNode const& chosen_node) {
    std::vector<Text> members{"DIRECT", "REJECT"};
    for (auto const key : {"proxies", "proxy-groups"})
        for (auto const& item : list_in(config[key])) {
            auto name = core_name_of(item);
            // A single item without a name, or a GLOBAL already there, means that none is made.
            if (!name || *name == "GLOBAL") return std::nullopt;
            if (!is_stand_in_group(*name)) members.push_back(*std::move(name));
        }
    auto const* providers = config["proxy-providers"].untagged().mapping();
    // Two members are just DIRECT and REJECT: the configuration brought none of its own.
    if (members.size() == 2 || (providers && providers->contains("GLOBAL"))) return std::nullopt;
    auto const node =
        node_of_selector({members}, chosen_node("GLOBAL"), default_of_global(members, config, chosen_node));
    return Mapping{{"name", "GLOBAL"},
                   {"type", "select"},
                   {"proxies", List(std::vector<Value>(members.begin(), members.end()))},
                   {"default-selected", node}};
}

}  // namespace

void begin_with_chosen_nodes(Mapping& config, ChosenNode const& chosen_node) {
    auto& profile = config.edit_or_add("profile").edit_untagged();
    // A profile that isn't a mapping is replaced, so that the setting below has a place.
    if (!profile.mapping()) profile = Mapping();
    // Otherwise the core could bring back a choice that it stored itself, over the defaults set
    // below.
    profile.mapping()->set("store-selected", false);

    // Made from config before its groups change, and appended after the loop, which therefore
    // doesn't visit it.
    auto global = make_global(config, chosen_node);
    auto* const groups = config.edit("proxy-groups");
    auto* const list = groups ? groups->edit_untagged().list() : nullptr;
    if (list)
        for (auto& group : list->edit()) {
            if (group.untagged()["type"].untagged() != "select") continue;
            auto const name = core_name_of(group);
            auto const node = name ? chosen_node(*name) : std::nullopt;
            // Without a chosen node the group keeps the default it came with.
            if (!node) continue;
            SelectorMembers const members{names_in(group.untagged()["proxies"]),
                                          has_unnamed_members(group.untagged())};
            auto const preset = core_name(group.untagged()["default-selected"].untagged());
            group.edit_untagged().mapping()->set("default-selected", node_of_selector(members, node, preset));
        }
    if (global && list) list->append(*std::move(global));
    // Without a list, whatever proxy-groups held gives way to one with GLOBAL alone.
    if (global && !list) config.set("proxy-groups", List::of(*std::move(global)));
}

}  // namespace tolmo
