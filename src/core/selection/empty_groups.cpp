/*
 * Finds groups that have no real node by comparing the members in the core with what the
 * configuration says of the same group. The core's answer alone can't tell a group that was filled
 * for lack of nodes from one in which the user listed DIRECT or REJECT. Empty groups are then
 * narrowed to those that traffic can reach, by following the present choices from the rules or
 * from GLOBAL.
 */
#include "core/selection/empty_groups.h"

#include <algorithm>
#include <utility>

#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/keys.h"
#include "brask-tolmo-config-render/node_use.h"
#include "brask-tolmo-config-render/proxies.h"
#include "data/content.h"

namespace tolmo {

namespace {

using Members = std::vector<Text>;

// Calls it with each group of the configuration, its name and its members in the core.
void for_each_group(corelink::Groups const& groups, Mapping const& config, auto const& look) {
    NameMap<Members const*> members;
    for (auto const& group : groups.proxies)
        if (group.all) members[group.name] = &*group.all;
    for (auto const& group : list_in(config["proxy-groups"])) {
        auto const name = core_name_of(group);
        // A group without a name, or for which the core gives no members, is skipped, so the
        // callers needn't check for it.
        if (auto const* found = name ? members.find(*name) : nullptr) look(group.untagged(), *name, **found);
    }
}

}  // namespace

NameMap<bool> groups_in_use(corelink::Groups const& groups, Mapping const& config, std::string_view mode) {
    // Names still to be followed. In a mode other than "global" and "rule" it starts empty, so no
    // group is in use.
    std::vector<Text> open;
    if (mode == "global") open.emplace_back("GLOBAL");
    if (mode == "rule")
        for (auto const& [target, _] : targets_of_rules(config)) open.push_back(target);
    NameMap<corelink::Proxy const*> by_name;
    for (auto const& group : groups.proxies) by_name[group.name] = &group;
    NameMap<bool> used;
    while (!open.empty()) {
        auto const name = std::move(open.back());
        open.pop_back();
        auto const* group = by_name.find(name);
        // A plain node or a built-in target ends its path here, before it gets into the result.
        // Marking the name at the first visit ends loops between groups.
        if (!group || std::exchange(used[name], true)) continue;
        if ((*group)->now)
            open.push_back(*(*group)->now);
        else if ((*group)->all)  // it spreads connections over all
            open.insert(open.end(), (*group)->all->begin(), (*group)->all->end());
    }
    return used;
}

std::vector<EmptyGroup> find_empty_groups(corelink::Groups const& groups, Mapping const& config,
                                          std::string_view mode) {
    std::vector<EmptyGroup> empty;
    for_each_group(groups, config, [&](Value const& group, Text const& name, Members const& members) {
        bool const refuses = members == Members{"REJECT"} && text_in(group["empty-fallback"]) == "REJECT";
        // Some servers fill a group of which they have no node with DIRECT. In others, the user chooses it.
        bool const is_filled = members == Members{"DIRECT"} && text_in(group["type"]) != "select";
        // All three tests want a single member: [DIRECT, a] is not empty.
        if (refuses || is_filled || members == Members{"COMPATIBLE"}) empty.push_back({name.str(), refuses});
    });
    if (empty.empty()) return {};
    auto const used = groups_in_use(groups, config, mode);
    std::erase_if(empty, [&](EmptyGroup const& one) { return !used.contains(one.name); });
    return empty;
}

bool has_group_without_nodes(corelink::Groups const& groups, Mapping const& config) {
    bool is_found = false;
    for_each_group(groups, config, [&](Value const& group, Text const&, Members const& members) {
        // A group with nothing but REJECT refuses and so doesn't connect directly. An empty list
        // of members passes all_of, and counts as having no nodes.
        is_found |= has_unnamed_members(group) && members != Members{"REJECT"} &&
                    std::ranges::all_of(members, is_builtin_target);
    });
    return is_found;
}

}  // namespace tolmo
