#include "feat/node_choice.h"

#include <algorithm>

#include "brask-tolmo-config-render/config_keys.h"
#include "brask-tolmo-config-render/node_use.h"
#include "brask-tolmo-logging/log.h"
#include "core/selection/open_connections.h"
#include "core/tray/tray.h"
#include "data/content.h"
#include "feat/parent_selector.h"

namespace tolmo {

namespace {

// Whether a node may be dialled through a group. If not, no choice closes a circle, since the core refuses groups that lead to
// each other. What a list holds isn't known here.
bool may_dial_through_group(IRuntime const& runtime) {
    if (!runtime.config || !mapping_in((*runtime.config)["proxy-providers"]).empty()) return true;
    return std::ranges::any_of(list_in((*runtime.config)["proxies"]), [](Value const& node) {
        return std::ranges::any_of(mapping_in(node),
                                   [](Entry const& entry) { return is_node_key(entry.key, "dialer-proxy"); });
    });
}

// The node may be dialled through the group, or lead to one that is. The core ends over such a circle.
bool closes_circle(NameMap<corelink::Proxy> const& proxies, Text const& group, Text const& node) {
    NameMap<bool> just_node;
    just_node[node] = true;
    return find_group_selection(proxies, just_node, group, Members::AlsoLater);
}

}  // namespace

// Amid a change, the core can run with either configuration.
bool NodeChoice::may_close_circle() const {
    auto const& runtime = needs_.config.runtime;
    return may_dial_through_group(*runtime.data()) || may_dial_through_group(*runtime.latest());
}

// The groups, and the nodes too if one may be dialled through a group: the core takes long to list thousands.
Result<NameMap<corelink::Proxy>> NodeChoice::get_ways(Wait const& wait) const {
    if (may_close_circle()) return TRY(needs_.core.get_proxies(wait)).proxies;
    NameMap<corelink::Proxy> groups;
    for (auto& group : TRY(needs_.core.get_groups(wait)).proxies) groups[group.name] = std::move(group);
    return groups;
}

Result<> NodeChoice::choose(Wait const& wait, std::string const& group, std::string const& node, bool unfix) {
    if (!unfix && may_close_circle()) {
        auto const proxies = needs_.core.get_proxies(wait);
        if (proxies && closes_circle(proxies->proxies, group, node))
            return fail("{} leads back to the group {}, by a node that is reached through it", node, group);
    }
    TRY(needs_.chosen_nodes.choose(wait, group, unfix ? "" : node));
    if (!unfix) point_parent_selector(group, wait);
    needs_.events.announce_refresh(TolmoEvent::RefreshProxy);
    needs_.connections.end(OpenConnections::Misrouted, group);
    if (unfix)
        needs_.tray.refresh_soon();
    else
        needs_.tray.show_choice_soon(group, node);
    return {};
}

// A group that no rule leads to would be chosen for nothing. So the selector that lists it uses it from now
// on.
void NodeChoice::point_parent_selector(std::string const& group, Wait const& wait) const {
    auto const& [config, core, chosen_nodes, events, tray, connections] = needs_;
    if (!value_of<&ITolmo::auto_switch_selector_group>(*config.settings.data())) return;
    if (config.core_config.data()->get_mode().value_or("rule") != "rule") return;
    auto const runtime = config.runtime.latest();
    if (!runtime->missing_geo_data.empty()) return;  // rules are left out that lead to it
    auto parent =
        runtime->config ? find_parent_selector((*runtime->config)["proxy-groups"], group) : std::nullopt;
    if (!parent) return;

    auto const ways = get_ways(wait);
    if (!ways) return;
    auto const* selector = ways->find(*parent);
    if (!selector || selector->type != corelink::ProxyType::Selector || selector->now == group ||
        find_group_selection(*ways, targets_of_rules(*runtime->config), group) ||
        closes_circle(*ways, *parent, group))
        return;

    if (auto const pointed = chosen_nodes.choose(wait, parent->str(), group); !pointed)
        return log_warn(LogCategory::Core, "Failed to point {} at {}: {}", *parent, group,
                        pointed.failure().message());
    tray.show_choice_soon(*parent, group);
}

}  // namespace tolmo
