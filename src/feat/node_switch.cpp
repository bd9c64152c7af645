#include "feat/node_switch.h"

#include <algorithm>
#include <ranges>

#include "brask-tolmo-logging/log.h"
#include "core/tray/tray.h"
#include "feat/open_connections.h"
#include "feat/parent_selector.h"

namespace tolmo {

Result<> NodeSwitch::switch_group_node(Wait const& wait, std::string const& group, std::string const& node,
                                       bool unfix) {
    bool const closes = value_of<&ITolmo::auto_close_connection>(*needs_.config.settings.data());
    std::vector<Text> left;  // by the connections that are to be made anew
    if (closes)
        if (auto previous = current_node(group, wait)) left.push_back(*std::move(previous));

    auto choice = needs_.selected_nodes.begin_choice();
    TRY(unfix ? needs_.core.unfixed_proxy(group, wait)
              : needs_.core.select_node_for_group(group, node, wait));
    if (!unfix) TRY(require_kept(group, node, wait));

    auto remembered = unfix ? needs_.selected_nodes.clear_selected_node(wait, group)
                            : needs_.selected_nodes.save_selected_node(wait, group, node);
    if (!remembered)
        log_warn(LogCategory::Config, "Failed to persist proxy selection for {}: {}", group,
                 remembered.failure().message());
    if (!unfix)
        if (auto parent = point_parent_selector(group, wait); parent && closes)
            left.push_back(*std::move(parent));
    choice.reset();
    needs_.events.announce_refresh(TolmoEvent::RefreshProxy);
    if (!left.empty())
        tasks_.run([this, group, left = std::move(left)](Wait const& wait) {
            auto const is_left = [&](Text const& name) { return std::ranges::count(left, name) > 0; };
            needs_.connections.close(needs_.connections.find(wait, [&](auto const& chain, bool is_direct) {
                auto const groups = chain | std::views::drop(1);
                // Where the group went directly, most direct connections have nothing to do with it.
                bool const concerns_group = !is_direct || std::ranges::count(groups, group) > 0;
                return std::ranges::any_of(groups, is_left) || (concerns_group && is_left(chain.front()));
            }));
        });
    if (unfix)
        needs_.tray.refresh_soon();
    else
        needs_.tray.show_choice_soon(group, node);
    return {};
}

// A Fallback group accepts any member, but drops it again at once if the node doesn't answer. The core would still
// put it back at its next start.
Result<> NodeSwitch::require_kept(std::string const& group, std::string const& node, Wait const& wait) const {
    auto const runtime = needs_.config.runtime.latest();
    auto const* groups = runtime->config ? (*runtime->config)["proxy-groups"].untagged().list() : nullptr;
    auto const is_this_fallback = [&](Value const& one) {
        return one.untagged()["name"].untagged() == group && one.untagged()["type"].untagged() == "fallback";
    };
    if (!groups || std::ranges::none_of(*groups, is_this_fallback)) return {};
    auto const now = needs_.core.get_proxy_by_name(group, wait);
    if (!now || now->fixed == node) return {};
    (void)needs_.core.unfixed_proxy(group, wait);
    return fail("{} doesn't answer, so the group {} goes on choosing by itself", node, group);
}

std::optional<Text> NodeSwitch::current_node(std::string const& group, Wait const& wait) const {
    auto asked = needs_.core.get_proxy_by_name(group, wait);
    if (!asked) {
        log_warn(LogCategory::Core, "Failed to read previous proxy selection for {}: {}", group,
                 asked.failure().message());
        return std::nullopt;
    }
    return asked->now && !asked->now->empty() ? asked->now : std::nullopt;
}

// A group that no rule leads to would be chosen for nothing. So the selector that lists it uses it from now
// on; gives that selector's name.
std::optional<Text> NodeSwitch::point_parent_selector(std::string const& group, Wait const& wait) const {
    auto const& [config, core, selected_nodes, events, tray, connections, pool] = needs_;
    if (!value_of<&ITolmo::auto_switch_selector_group>(*config.settings.data())) return std::nullopt;
    if (config.core_config.data()->get_mode().value_or("rule") != "rule") return std::nullopt;
    auto const runtime = config.runtime.latest();
    auto parent =
        runtime->config ? find_parent_selector((*runtime->config)["proxy-groups"], group) : std::nullopt;
    if (!parent) return std::nullopt;

    auto groups = core.get_groups(wait);
    if (!groups) return std::nullopt;
    auto selector = std::ranges::find(groups->proxies, *parent, &corelink::Proxy::name);
    if (selector == groups->proxies.end() || selector->type != corelink::ProxyType::Selector ||
        selector->now == group)
        return std::nullopt;
    auto rules = core.get_rules(wait);
    if (!rules || find_group_selection(groups->proxies, *rules, group)) return std::nullopt;

    if (auto pointed = core.select_node_for_group(*parent, group, wait); !pointed) {
        log_warn(LogCategory::Core, "Failed to point {} at {}: {}", *parent, group,
                 pointed.failure().message());
        return std::nullopt;
    }
    tray.show_choice_soon(*parent, group);
    if (auto remembered = selected_nodes.save_selected_node(wait, parent->str(), group); !remembered)
        log_warn(LogCategory::Config, "Failed to persist proxy selection for {}: {}", *parent,
                 remembered.failure().message());
    return parent;
}

}  // namespace tolmo
