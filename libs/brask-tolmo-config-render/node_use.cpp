/*
 * Works out from a configuration's rules which nodes, groups and rule sets they use, and can add a
 * last rule that leads to a node. The questions walk the lines through any_rule(), with a lambda
 * that either stops the walk at a hit or collects and returns false. What a name leads to comes
 * from Targets, built from the configuration as it stands. Only lead_rest_to_nodes() changes the
 * configuration, and only after it has asked Targets all it needs.
 */
#include "brask-tolmo-config-render/node_use.h"

#include <algorithm>
#include <optional>
#include <ranges>

#include <fmt/format.h>

#include "base/white_space.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/geo_conditions.h"
#include "brask-tolmo-config-render/rule.h"
#include "brask-tolmo-config-render/targets.h"
#include "data/content.h"
#include "data/core_boolean.h"

namespace tolmo {

namespace {

bool any_in(Value const& list, auto const& matches) { return std::ranges::any_of(list_in(list), matches); }

Rule rule_in(Value const& line) { return parse_rule(text_in(line)); }

// Of "rules" and all "sub-rules". Ends at the first that matches.
bool any_rule(Mapping const& config, auto const& matches) {
    // Each list in "sub-rules" is walked, whether or not a rule names it.
    auto const& lists = mapping_in(config["sub-rules"]);
    return any_in(config["rules"], matches) ||
           std::ranges::any_of(lists, [&](Entry const& list) { return any_in(list.value, matches); });
}

}  // namespace

bool leaves_nodes_unused(Mapping const& config) {
    if (!has_nodes(config)) return false;
    auto const leading_to_nodes = Targets(config).leading_to_nodes();
    auto const uses_node = [&](Value const& line) {
        auto const rule = rule_in(line);
        // The target of a "SUB-RULE" names another list of rules, not a group or a node. The lines
        // of that list are walked by any_rule() anyway.
        return rule.type != "SUB-RULE" && !rule.target.empty() && leading_to_nodes.contains(rule.target);
    };
    if (any_rule(config, uses_node)) return false;
    // The user's own profile may have ports that lead to a node without a rule.
    auto const has_node = [&](Value const& listener) {
        auto const name = core_name(listener.untagged()["proxy"].untagged());
        return name && leading_to_nodes.contains(*name);
    };
    return !any_in(config["listeners"], has_node) && !any_in(config["tunnels"], has_node);
}

NameMap<bool> rule_sets_for_nodes(Mapping const& config, bool rest_is_direct) {
    auto const leading_to_nodes = Targets(config).leading_to_nodes();
    NameMap<bool> sets;
    any_rule(config, [&](Value const& line) {
        auto const rule = rule_in(line);
        if (rule.type == "RULE-SET") {
            // If the last rule doesn't connect directly, a site that misses its lost set isn't
            // connected directly by that rule either, so the set isn't noted.
            if (rest_is_direct && leading_to_nodes.contains(rule.target)) sets[rule.payload] = true;
            return false;  // goes on with the next
        }
        // Once on, this stays on for the rest of the line. With `rest_is_direct` false, the "NOT"
        // line below starts with false, "not" turns it on, and "abroad" is noted when its
        // condition follows.
        bool counts = rest_is_direct;
        for_each_condition(text_in(line), [&](std::string_view type, std::string_view value) {
            counts |= type == "not";  // such as "NOT,((RULE-SET,abroad)),DIRECT"
            if (counts && type == "rule-set") sets[value] = true;
        });
        return false;
    });
    return sets;
}

NameMap<bool> targets_of_rules(Mapping const& config) {
    NameMap<bool> targets;
    any_rule(config, [&](Value const& line) {
        auto const rule = rule_in(line);
        if (rule.type != "SUB-RULE") targets[rule.target] = true;
        return false;  // goes on with the next
    });
    return targets;
}

namespace {

// Whether a rule can lead to this group, and the user sees it.
std::optional<Text> usable_target(Value const& group) {
    auto const name = core_name_of(group);
    bool const is_hidden = core_boolean(group.untagged()["hidden"].untagged()).value_or(false);
    // The name goes into a line "MATCH,name", which is split at commas and loses the spaces around
    // its parts. A name with either wouldn't be found again.
    bool const is_usable = name && !name->empty() && !is_hidden && !name->view().contains(',') &&
                           trimmed(*name).size() == name->size();
    return is_usable ? name : std::nullopt;
}

Mapping group_of_all_nodes(Mapping const& config, Targets const& targets) {
    std::string name = "PROXY";
    while (targets.is_taken(name)) name += '+';
    NameMap<Text> dialers;
    for (auto const& node : list_in(config["proxies"]))
        if (auto dialer = core_name(node.untagged()["dialer-proxy"].untagged()))
            dialers[core_name_of(node).value_or("")] = *std::move(dialer);
    // As a member, such a node would be dialled through itself, and the core would end.
    auto const is_dialled_through_group = [&](Text node) {
        constexpr int most_steps = 100;
        // Follows the chain of dialers. If p is dialled through o, and o through PROXY, p leads to
        // o and then to the new group's name, so both are left out. A circle such as a, b, a never
        // gets there: it uses up the steps and is left out, too.
        for (int i = 0; i < most_steps && node != name; ++i) {
            auto const* dialer = dialers.find(node);
            if (!dialer) return false;
            node = *dialer;
        }
        return true;
    };
    List nodes, providers;
    for (auto& node : targets.nodes())
        if (!is_dialled_through_group(node)) nodes.append(std::move(node));
    for (auto const& [key, _] : mapping_in(config["proxy-providers"]))
        if (auto provider = core_key_name(key.untagged())) providers.append(*std::move(provider));
    Mapping group{{"name", name}, {"type", "select"}};
    if (!nodes.empty()) group.set("proxies", std::move(nodes));
    if (!providers.empty()) group.set("use", std::move(providers));
    return group;
}

}  // namespace

bool lead_rest_to_nodes(Mapping& config, std::vector<Value> const& own_groups) {
    constexpr int most_groups = 20;  // to look at, since each may lead through many others
    // A "MATCH" counts only in "rules", not in a sub-rule. In both cases the configuration stays
    // as it is.
    if (!has_nodes(config) ||
        any_in(config["rules"], [](Value const& line) { return rule_in(line).type == "MATCH"; }))
        return false;
    Targets const targets(config);
    NameMap<bool> own;
    for (auto const& group : own_groups)
        if (auto const name = core_name_of(group)) own[*name] = true;
    std::optional<Text> target;
    // The first fitting group wins, since `!target` fails for those after it.
    for (auto const& group : list_in(config["proxy-groups"]) | std::views::take(most_groups))
        if (auto name = usable_target(group);
            !target && name && !own.contains(*name) && targets.begins_with_node(*name))
            target = std::move(name);
    if (!target) {
        auto group = group_of_all_nodes(config, targets);
        target = *group["name"].text();
        auto groups = list_in(config["proxy-groups"]);
        groups.edit().insert(groups.edit().begin(), std::move(group));
        config.set("proxy-groups", std::move(groups));
    }
    // The core takes the first rule that matches, so the new one must stand behind those already
    // there. Without any rules, it becomes the only one.
    auto rules = list_in(config["rules"]);
    rules.append(fmt::format("MATCH,{}", *target));
    config.set("rules", std::move(rules));
    return true;
}

}  // namespace tolmo
