#include "feat/brask_mode.h"

#include "brask-tolmo-logging/log.h"
#include "core/manager/changes.h"
#include "core/manager/core_manager.h"
#include "core/selection/core_nodes.h"
#include "core/tray/tray.h"

namespace tolmo {

Result<> BraskMode::change_brask_mode(Wait const& wait, std::string const& mode) {
    // A running update would give the core the previous mode again.
    auto const changed =
        needs_.changes.make(TRY(needs_.config.begin_change(wait)), wait, [&](Change& change) -> Result<> {
            TRY(needs_.manager.patch_core({{"mode", mode}}, wait));
            needs_.config.core_config.draft_mut([&](IBraskTemp& base) { base.config.set("mode", mode); });
            auto const stored = change.commit();
            if (stored) return {};
            log_error(LogCategory::Core, "failed to save the brask mode: {}", stored.failure().full());
            needs_.config.core_config.apply();  // the core runs with it all the same
            needs_.config.runtime.apply();
            return {};
        });
    if (!changed) {
        log_error(LogCategory::Core, "change brask mode failed: {}", changed.failure().message());
        return changed;
    }
    if (mode == "global") {
        auto const moved = move_global_off_default(needs_.config, needs_.core, wait);
        if (!moved)
            log_warn(LogCategory::Core, "failed to move GLOBAL off its default: {}", moved.failure().full());
        else if (*moved)
            needs_.tray.show_choice_soon("GLOBAL", **moved);
    }
    needs_.activator.submit(
        {.is_other_profile = false});  // GLOBAL's node may be gone, which counts only in its mode
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    needs_.tray.update_menu_and_icon(wait);
    if (value_of<&ITolmo::auto_close_connection>(*needs_.config.settings.data()))
        tasks_.run([this](Wait const& wait) {
            if (auto closed = needs_.core.close_all_connections(wait); !closed)
                log_error(LogCategory::Core, "Failed to close all connections after changing brask mode: {}",
                          closed.failure().message());
        });
    return {};
}

}  // namespace tolmo
