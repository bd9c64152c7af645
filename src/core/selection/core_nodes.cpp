/*
 * Waits for the groups of a core that may still be starting, and puts a node into one of them.
 * Both steps run under a limit of ten seconds within the caller's wait, and running out of it gets
 * an error of its own. The move of GLOBAL asks for that one group first, and goes through both
 * steps if it has to be moved.
 */
#include "core/selection/core_nodes.h"

#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/retry.h"
#include "core/selection/selected_nodes_plan.h"

namespace tolmo {

using namespace std::chrono_literals;

Result<corelink::Proxies> wait_for_core_groups(corelink::Mihomo const& core, Wait const& wait) {
    Wait const soon(wait, 10s);
    // The 21 pauses between 22 attempts last 10.5 s, so for a core that keeps failing the limit of
    // 10 s comes first, and the error speaks of time.
    auto groups = retry({.attempts = 22, .delay = 500ms}, soon, [&](Attempt const&) {
        auto fetched = core.get_groups(soon);
        if (!fetched)
            log_debug(LogCategory::Config, "mihomo proxies are not ready yet: {}",
                      fetched.failure().message());
        return fetched;
    });
    if (!groups && soon.timed_out()) return fail("timed out while waiting for mihomo proxies");
    corelink::Proxies by_name;
    for (auto& group : TRY(std::move(groups)).proxies) by_name.proxies[group.name] = std::move(group);
    return by_name;
}

Result<> select_group_node_with_timeout(corelink::Mihomo const& core, std::string_view group,
                                        std::string_view node, Wait const& wait) {
    Wait const soon(wait, 10s);
    auto selected = core.select_node_for_group(group, node, soon);
    if (!selected && soon.timed_out())
        return fail("timed out while selecting node [{}] for group [{}]", node, group);
    return std::move(selected).context("failed to select node [{}] for group [{}]", node, group);
}

Result<std::optional<Text>> move_global_off_default(Config const& config, corelink::Mihomo const& core,
                                                    Wait const& wait) {
    auto const chosen = config.profiles.data()->chosen_node("GLOBAL");
    // The list of all groups is long, and the core remembers an earlier move.
    auto const global = core.get_proxy_by_name("GLOBAL", wait);
    // With GLOBAL at its default and "Tokyo" remembered, nothing happens while Tokyo is a member;
    // once it is gone, another node is picked. If GLOBAL couldn't be read, a remembered choice is
    // left alone, and without one the wait below begins.
    if (global ? !is_at_global_default(*global) || has_member(*global, chosen) : chosen.has_value())
        return std::nullopt;
    auto const node = pick_global_mode_node(TRY(wait_for_core_groups(core, wait)));
    if (!node || wait.ended()) return std::nullopt;
    TRY(select_group_node_with_timeout(core, "GLOBAL", *node, wait));
    log_info(LogCategory::Config, "moved GLOBAL off its built-in default to {}", *node);
    return node;
}

}  // namespace tolmo
