#include "feat/brask_mode.h"

#include "brask-tolmo-logging/log.h"
#include "core/selection/core_nodes.h"
#include "core/tray/tray.h"

namespace tolmo {

Result<> BraskMode::change_brask_mode(Wait const& wait, std::string const& mode) {
    // A running update would give the core the previous mode again.
    auto exclusive = TRY(needs_.updater.wait_for_exclusive_update(wait));
    if (auto accepted = needs_.core.patch_base_config(Mapping{{"mode", mode}}, wait); !accepted) {
        log_error(LogCategory::Core, "change brask mode failed: {}", accepted.failure().message());
        return accepted;
    }
    auto const stored = store(std::move(exclusive), mode);
    if (mode == "global")
        if (auto moved = move_global_off_default(needs_.config, needs_.core, wait); !moved)
            log_warn(LogCategory::Core, "failed to move GLOBAL off its default: {}", moved.failure().full());
    if (stored) {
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

Result<> BraskMode::store(ExclusiveUpdate exclusive, std::string const& mode) const {
    auto& config = needs_.config;
    config.core_config.draft_mut([&](IBraskTemp& base) { base.config.set("mode", mode); });
    config.core_config.apply();
    // A restart builds nothing anew: it gives the core this layer as it is.
    config.runtime.draft_mut([&](IRuntime& runtime) {
        if (runtime.config) runtime.config->set("mode", mode);
    });
    config.runtime.apply();
    exclusive.guard.reset();  // no update is to be refused for the time that the disk takes
    return save_core_config(*config.core_config.data());
}

}  // namespace tolmo
