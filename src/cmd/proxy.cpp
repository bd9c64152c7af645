/*
 * Ties the names of the proxy commands to the functions that carry them out and to the names of
 * their arguments. The rows point at the feature classes or at free functions. Only `current_view`
 * is an adapter, since `get_proxy_view` takes a configuration and not the runtime layer.
 */
#include "cmd/commands.h"
#include "config/layer.h"
#include "config/runtime.h"
#include "core/selection/chosen_nodes.h"
#include "feat/brask_mode.h"
#include "feat/core_lists.h"
#include "feat/node_choice.h"
#include "feat/node_tests.h"
#include "feat/proxy_view.h"

namespace tolmo {

namespace {

Result<ProxyViewV1> current_view(Layer<IRuntime>& runtime, corelink::Mihomo& core, ThreadPool& pool,
                                 Wait const& wait) {
    // What `latest()` returns lives until this whole expression ends, and so for the length of the
    // call.
    return get_proxy_view(runtime.latest()->config, core, pool, wait);
}

}  // namespace

std::span<Command const> proxy_commands() {
    // Static, because the span that is returned only points at these rows.
    static constexpr Command rows[] = {
        command<current_view>("get_proxy_view"),
        command<get_lists_revision>("get_lists_revision"),
        command<get_group_choices>("get_group_choices"),
        command<&NodeTests::test_nodes>("test_nodes", {"nodes", "test_url", "timeout", "on_delays"}),
        command<&NodeTests::get_latest_delays>("get_latest_delays", {"nodes"}),
        command<&NodeChoice::choose>("switch_proxy_node", {"group_name", "proxy_name", "unfix"}),
        command<&ChosenNodes::save_chosen_node>("record_selected_node", {"group_name", "node"})
            .doc(" Merges one selection pair into fresh backend state to avoid stale-list overwrites."),
        command<&ChosenNodes::keep_used_nodes>("keep_used_nodes"),
        command<&BraskMode::change_brask_mode>("patch_brask_mode", {"payload"})
            .fails_briefly("BRASK_MODE_UPDATE_FAILED"),
    };
    return rows;
}

}  // namespace tolmo
