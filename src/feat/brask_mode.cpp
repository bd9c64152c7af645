#include "feat/brask_mode.h"

#include "brask-tolmo-logging/log.h"
#include "core/manager/changes.h"
#include "core/manager/core_manager.h"
#include "core/selection/chosen_nodes.h"
#include "core/selection/open_connections.h"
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
    needs_.connections.end(OpenConnections::AllButLocal);
    needs_.chosen_nodes.look_soon();  // GLOBAL's node may be gone, which counts only in its mode
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    needs_.tray.update_menu_and_icon(wait);
    return {};
}

}  // namespace tolmo
