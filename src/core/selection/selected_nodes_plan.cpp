/*
 * Compares the choices a profile remembers with the groups the core reports, and works out what to
 * activate, report as lost, reset or drop. Everything here computes on its arguments and sends
 * nothing to the core; callers get plans and lists to carry out. For defaults, `default_nodes`
 * reads the config, `defaults_in_use` fits the result to the real members, and `uses_default`
 * expects that fitted form.
 */
#include "core/selection/selected_nodes_plan.h"

#include <set>

namespace tolmo {

namespace {

using corelink::Proxies;
using corelink::Proxy;
using corelink::ProxyType;

// The core puts this node into a group whose providers haven't been loaded.
constexpr std::string_view stand_in = "COMPATIBLE";

bool has_members(Proxy const& group) {
    return group.all && !group.all->empty() && !(group.all->size() == 1 && group.all->front() == stand_in);
}

bool is_selectable(Proxy const& group) {
    using enum ProxyType;
    constexpr std::array selectable = {Selector, Fallback, URLTest, LoadBalance};
    return std::ranges::any_of(selectable, [&](ProxyType type) { return group.type == type; });
}

bool is_built_in(Text const& node) { return node == "DIRECT" || node == "REJECT"; }

// Of several records for a group, the last one.
std::vector<PrfSelected> last_of_each_group(std::vector<PrfSelected> const& selected) {
    // Walks backwards so that the first record seen for a group is its last. From A on x, B on y,
    // A on z it keeps A on z and B on y, and the reversal restores their order: B, A. Records
    // without a name are dropped, so callers may dereference it.
    std::vector<PrfSelected> kept;
    std::set<Text> seen;
    for (auto record = selected.rbegin(); record != selected.rend(); ++record)
        if (record->name && seen.insert(*record->name).second) kept.push_back(*record);
    std::ranges::reverse(kept);
    return kept;
}

// Rather a group of the profile than a single node.
std::optional<Text> best_global_node(Proxy const& global, Proxies const& proxies) {
    if (!has_members(global)) return std::nullopt;
    // Takes the first visible, selectable group in the order of GLOBAL. Only if there is none does
    // the first node other than DIRECT and REJECT follow, and with neither there is no result.
    for (auto const& name : *global.all)
        if (auto const* group = proxies.proxies.find(name);
            group && group->hidden != true && is_selectable(*group))
            return name;
    auto node = std::ranges::find_if_not(*global.all, is_built_in);
    return node == global.all->end() ? std::nullopt : std::optional(*node);
}

}  // namespace

bool has_member(Proxy const& group, std::optional<Text> const& node) {
    return node && group.all && std::ranges::count(*group.all, *node) > 0;
}

SelectedNodesPlan build_selected_nodes_plan(std::vector<PrfSelected> const& selected, Proxies const* earlier,
                                            Proxies const& newest) {
    SelectedNodesPlan plan;
    auto records = last_of_each_group(selected);
    // Starts with the nameless and superseded records; the loop adds those it drops. Three records
    // of which two are for one group give 1 here.
    plan.repaired_count = selected.size() - records.size();
    for (auto const& record : records) {
        auto const& [name, node] = record;
        auto const* group = newest.proxies.find(*name);
        // A missing group costs its record only if `earlier` is given and lacks it too. With no
        // earlier state to compare, the record is kept.
        if (node.value_or("").empty() || (!group && earlier && !earlier->proxies.find(*name))) {
            ++plan.repaired_count;
            continue;
        }
        // Kept before the checks below, so a choice that can't be activated now is still
        // remembered.
        plan.selected.push_back(record);
        if (!group || !is_selectable(*group) || group->now == node) continue;
        if (has_member(*group, node))
            plan.activations.push_back({*name, *node});
        else if (has_members(*group) && group->now)  // none if the group spreads its load over all
            plan.lost.push_back({name->str(), node->str(), group->now->str()});
    }
    return plan;
}

// True if a remembered group is missing or lacks its node, as may be while nodes are still
// loading. Incomplete records have no say.
bool plan_needs_confirmation(std::vector<PrfSelected> const& selected, Proxies const& proxies) {
    return std::ranges::any_of(selected, [&](PrfSelected const& record) {
        if (!record.name || !record.now) return false;
        auto const* group = proxies.proxies.find(*record.name);
        return !group || !has_member(*group, record.now);
    });
}

DefaultNodes default_nodes(Mapping const& config) {
    DefaultNodes nodes;
    auto const* groups = config["proxy-groups"].untagged().list();
    for (auto const& group : groups ? *groups : List()) {
        auto const* name = group.untagged()["name"].untagged().text();
        auto const* node = group.untagged()["default-selected"].untagged().text();
        auto const* members = group.untagged()["proxies"].untagged().list();
        // Without a named default the first listed member is taken. A group that lists none gets
        // no entry.
        if ((!node || node->empty()) && members && !members->empty()) node = (*members)[0].untagged().text();
        if (name && node && group.untagged()["type"].untagged() == "select") nodes[*name] = *node;
    }
    return nodes;
}

// The group must have members, since the first one is read unchecked when the named default isn't
// among them.
Text default_node_of(Text const& name, Proxy const& group, DefaultNodes const& defaults) {
    auto const named = defaults.find(name);
    return named != defaults.end() && has_member(group, named->second) ? named->second : group.all->front();
}

DefaultNodes defaults_in_use(DefaultNodes nodes, Proxies const& proxies) {
    for (auto const& [name, group] : proxies.proxies) {
        if (group.type != ProxyType::Selector || name == "GLOBAL") continue;
        if (!has_members(group))
            nodes[name] = "";
        else if (auto const named = nodes.find(name); named != nodes.end())
            named->second = default_node_of(name, group, nodes);
    }
    return nodes;
}

bool uses_default(Text const& name, Proxy const& group, DefaultNodes const& in_use) {
    auto const known = in_use.find(name);
    // The mark is tested first because `default_node_of` would read the first member of a list
    // that may be empty.
    return (known != in_use.end() && known->second.empty()) ||
           group.now == default_node_of(name, group, in_use);
}

// Finds groups that stand on a node no record accounts for. A record whose node is no longer a
// member doesn't count, so such a group is reset as well.
std::vector<ChoiceReset> choices_of_other_profiles(std::vector<PrfSelected> const& selected,
                                                   DefaultNodes const& defaults, Proxies const& proxies) {
    std::vector<ChoiceReset> resets;
    for (auto const& [name, group] : proxies.proxies) {
        bool const is_chosen = std::ranges::any_of(selected, [&](PrfSelected const& record) {
            return record.name == name && has_member(group, record.now);
        });
        if (is_chosen || !has_members(group)) continue;
        if (name == "GLOBAL") {
            // GLOBAL on DIRECT or REJECT is left alone; on another node it moves to the best one,
            // unless it is there already.
            auto node = is_at_global_default(group) ? std::nullopt : best_global_node(group, proxies);
            if (node && group.now != node) resets.push_back({name, std::move(node)});
        } else if (group.type == ProxyType::Selector) {
            if (auto node = default_node_of(name, group, defaults); group.now != node)
                resets.push_back({name, std::move(node)});
        } else if (!group.fixed.value_or("").empty()) {
            // A group that chooses by itself has no default to go back to, so its reset names no
            // node.
            resets.push_back({name, std::nullopt});
        }
    }
    return resets;
}

bool is_at_global_default(Proxy const& global) { return global.now && is_built_in(*global.now); }

// Picks a node only while GLOBAL is on DIRECT or REJECT, so any other node there stays.
std::optional<Text> pick_global_mode_node(Proxies const& proxies) {
    auto const* global = proxies.proxies.find("GLOBAL");
    return global && is_at_global_default(*global) ? best_global_node(*global, proxies) : std::nullopt;
}

// Compares the node as well as the group: if a was applied to a group, b still has to be.
bool activation_not_yet_applied(AppliedActivations const& applied, NodeActivation const& activation) {
    auto found = applied.find(activation.group);
    return found == applied.end() || found->second != activation.node;
}

}  // namespace tolmo
