/*
 * Decides whether a configuration has nodes that none of its rules, sub-rules, listeners or
 * tunnels can reach. The local class gathers nodes and groups once, and leaves_nodes_unused() then
 * asks it about one target after another until the first that leads to a node. Asking uses up the
 * groups on the way, so the answers depend on stopping there.
 */
#include "brask-tolmo-config-render/unused_nodes.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/proxies.h"
#include "brask-tolmo-config-render/rule.h"
#include "data/name_map.h"

namespace tolmo {

namespace {

bool any_in(Value const& list, auto const& matches) {
    auto const* items = list.untagged().list();
    return items && std::ranges::any_of(*items, matches);
}

// Apart from the class of this name in targets.h, whose header can't be included here without
// making the plain name ambiguous.
class Targets {
public:
    explicit Targets(Mapping const& config) {
        for_each_named(config["proxies"], [&](Text name, Value const& node) {
            constexpr std::string_view without_server[] = {"direct", "reject", "dns", "rematch"};
            auto const* type = node["type"].untagged().text();
            // Only the type counts here: a "direct" node is left out even if it names an
            // interface.
            if (type && std::ranges::count(without_server, type->view()) == 0) nodes_[std::move(name)] = true;
        });
        for_each_named(config["proxy-groups"],
                       [&](Text name, Value const& group) { groups_[std::move(name)] = &group; });
        auto const* providers = config["proxy-providers"].untagged().mapping();
        // Downloaded lists count as nodes though their contents aren't known here.
        has_nodes_ = !nodes_.empty() || (providers && !providers->empty());
    }

    bool has_nodes() const { return has_nodes_; }

    // Whether this is a node that has a server, or a group that may choose one.
    bool leads_to_node(std::string_view target) {
        for (std::vector<Text> open{Text(target)}; !open.empty();) {
            auto const name = std::move(open.back());
            open.pop_back();
            if (nodes_.contains(name)) return true;
            auto* known = groups_.find(name);
            // Each group is opened once over all calls, which keeps many rules with the same
            // target cheap. After a false answer this loses nothing, as the groups passed led to
            // no node. After a true one the object must not be asked again: with A: [hk], a second
            // question about A would give false.
            auto const* group = known ? std::exchange(*known, nullptr) : nullptr;
            if (!group) continue;
            if (has_unnamed_members(*group)) return true;
            if (auto const* members = (*group)["proxies"].untagged().list())
                for (auto const& member : *members)
                    if (auto member_name = core_name(member.untagged()))
                        open.push_back(*std::move(member_name));
        }
        return false;
    }

private:
    static void for_each_named(Value const& list, auto const& add) {
        if (auto const* items = list.untagged().list())
            for (auto const& item : *items)
                if (auto name = core_name(item.untagged()["name"].untagged()))
                    add(*std::move(name), item.untagged());
    }

    NameMap<bool> nodes_;
    NameMap<Value const*> groups_;  // null once it was looked at: groups may name each other
    bool has_nodes_;
};

}  // namespace

bool leaves_nodes_unused(Mapping const& config) {
    Targets targets(config);
    // Without nodes there is nothing to leave unused.
    if (!targets.has_nodes()) return false;
    auto const uses_node = [&](Value const& rule) {
        auto const* text = rule.untagged().text();
        auto const parts = text ? parse_rule(*text, true) : Rule();
        // The target of a SUB-RULE is the name of a rule list, not of a node or group. The lists
        // themselves are searched below, whether or not a rule leads to them.
        return parts.type != "SUB-RULE" && targets.leads_to_node(parts.target);
    };
    if (any_in(config["rules"], uses_node)) return false;
    if (auto const* lists = config["sub-rules"].untagged().mapping())
        for (auto const& [name, rules] : *lists)
            if (any_in(rules, uses_node)) return false;
    // The user's own profile may have ports that lead to a node without a rule.
    auto const has_node = [&](Value const& listener) {
        auto const name = core_name(listener.untagged()["proxy"].untagged());
        // An entry that names no proxy doesn't count as using a node.
        return name && targets.leads_to_node(*name);
    };
    return !any_in(config["listeners"], has_node) && !any_in(config["tunnels"], has_node);
}

}  // namespace tolmo
