#include "feat/brask_mode.h"

#include "brask-tolmo-logging/log.h"
#include "core/selection/core_nodes.h"
#include "core/tray/tray.h"

namespace tolmo {

Result<> BraskMode::change_brask_mode(Wait const& wait, std::string const& mode) {
    Mapping const patch{{"mode", mode}};
    if (auto accepted = needs_.core.patch_base_config(patch, wait); !accepted) {
        log_error(LogCategory::Core, "change brask mode failed: {}", accepted.failure().message());
        return accepted;
    }
    if (mode == "global")
        if (auto moved = move_global_off_default(needs_.config, needs_.core, wait); !moved)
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

Result<> BraskMode::store(Mapping const& patch, Wait const& wait) const {
    auto& layer = needs_.config.core_config;
    auto held = TRY(needs_.config.config_change_lock.lock(wait));
    layer.draft_mut([&](IBraskTemp& config) { config.patch_config(patch); });
    layer.apply();
    return save_core_config(*layer.data());
}

}  // namespace tolmo
