#include "feat/node_choice.h"

#include "brask-tolmo-config-render/node_use.h"
#include "brask-tolmo-logging/log.h"
#include "core/selection/open_connections.h"
#include "core/tray/tray.h"
#include "feat/parent_selector.h"

namespace tolmo {

// The node may be dialled through the group, or lead to one that is. The core ends over such a circle.
static bool closes_circle(NameMap<corelink::Proxy> const& proxies, Text const& group, Text const& node) {
    NameMap<bool> just_node;
    just_node[node] = true;
    return find_group_selection(proxies, just_node, group, Members::AlsoLater);
}

Result<> NodeChoice::choose(Wait const& wait, std::string const& group, std::string const& node, bool unfix) {
    if (!unfix) {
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

    auto const proxies = core.get_proxies(wait);
    if (!proxies) return;
    auto const* selector = proxies->proxies.find(*parent);
    if (!selector || selector->type != corelink::ProxyType::Selector || selector->now == group ||
        find_group_selection(proxies->proxies, targets_of_rules(*runtime->config), group) ||
        closes_circle(proxies->proxies, *parent, group))
        return;

    if (auto const pointed = chosen_nodes.choose(wait, parent->str(), group); !pointed)
        return log_warn(LogCategory::Core, "Failed to point {} at {}: {}", *parent, group,
                        pointed.failure().message());
    tray.show_choice_soon(*parent, group);
}

}  // namespace tolmo
