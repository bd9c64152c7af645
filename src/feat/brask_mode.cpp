#include "feat/brask_mode.h"

#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/retry.h"
#include "core/selection/selected_nodes_plan.h"
#include "core/tray/tray.h"

namespace tolmo {

using namespace std::chrono_literals;

Result<> BraskMode::change_brask_mode(Wait const& wait, std::string const& mode) {
    Mapping const patch{{"mode", mode}};
    if (auto accepted = needs_.core.patch_base_config(patch, wait); !accepted) {
        log_error(LogCategory::Core, "change brask mode failed: {}", accepted.failure().message());
        return accepted;
    }
    if (mode == "global")
        if (auto moved = move_global_off_builtin_default(wait); !moved)
            log_warn(LogCategory::Core, "failed to move GLOBAL off its default: {}", moved.failure().full());
    if (auto stored = store(patch, wait)) {
        needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
        needs_.tray.update_menu_and_icon(wait);
    } else {
        log_error(LogCategory::Core, "failed to save the brask mode: {}", stored.failure().full());
    }
    if (needs_.config.settings.data()->auto_close_connection.value_or(false))
        tasks_.run([this](Wait const& wait) {
            if (auto closed = needs_.core.close_all_connections(wait); !closed)
                log_error(LogCategory::Core, "Failed to close all connections after changing brask mode: {}",
                          closed.failure().message());
        });
    return {};
}

// With it everything or nothing would go through the core. A choice that the profile remembers stays.
Result<> BraskMode::move_global_off_builtin_default(Wait const& wait) const {
    auto const profiles = needs_.config.profiles.data();
    if (auto const* item = profiles->current_item(); item && item->selected)
        for (auto const& record : *item->selected)
            if (record.name == "GLOBAL") return {};
    auto node = pick_global_mode_node(TRY(wait_for_core_proxies(wait)));
    if (!node) return {};
    TRY(select_group_node("GLOBAL", *node, wait));
    log_info(LogCategory::Config, "moved GLOBAL off its built-in default to {}", *node);
    return {};
}

Result<corelink::Proxies> BraskMode::wait_for_core_proxies(Wait const& wait) const {
    Wait const soon(wait, 10s);
    auto proxies = retry({.attempts = 22, .delay = 500ms}, soon,
                         [&](Attempt const&) { return needs_.core.get_proxies(soon); });
    if (!proxies && soon.timed_out()) return fail("timed out while waiting for mihomo proxies");
    return proxies;
}

Result<> BraskMode::select_group_node(std::string_view group, std::string_view node, Wait const& wait) const {
    Wait const soon(wait, 10s);
    auto selected = needs_.core.select_node_for_group(group, node, soon);
    if (!selected && soon.timed_out())
        return fail("timed out while selecting node [{}] for group [{}]", node, group);
    return std::move(selected).context("failed to select node [{}] for group [{}]", node, group);
}

Result<> BraskMode::store(Mapping const& patch, Wait const& wait) const {
    auto& layer = needs_.config.core_config;
    auto held = TRY(needs_.config.config_change_lock.lock(wait));
    layer.draft_mut([&](IBraskTemp& config) { config.patch_config(patch); });
    layer.apply();
    return save_core_config(*layer.data());
}

}  // namespace tolmo
