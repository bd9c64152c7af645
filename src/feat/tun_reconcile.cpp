// Turns TUN mode off, with all that follows, when the running core can't have it.
#include "brask-tolmo-logging/log.h"
#include "core/runstate/run_state.h"
#include "feat/config_patch.h"
#include "feat/tun_setting.h"

namespace tolmo {

// The change publishes the run state itself, so a failing one would otherwise be tried for ever.
void ConfigPatcher::trigger_tun_reconcile() {
    if (!is_turning_tun_off_) tun_reconcile_.trigger();
}

void ConfigPatcher::reconcile_tun_mode(Wait const& wait) {
    auto is_needed = [&] {
        auto const state = needs_.run_state.snapshot_run_state();
        return state.mode != RunningMode::NotRunning &&
               tun_must_be_turned_off(*needs_.config.settings.data(), state);
    };
    if (!is_needed()) return;
    auto const exclusive = needs_.updater.wait_for_exclusive_update(wait);
    if (!exclusive || !is_needed()) return;

    log_info(LogCategory::Core, "TUN mode cannot work in the current run state; turning it off");
    ITolmo patch;
    patch.enable_tun_mode = false;
    auto clear = [](std::atomic<bool>* flag) { *flag = false; };
    std::unique_ptr<std::atomic<bool>, decltype(clear)> turning_off(&is_turning_tun_off_);
    *turning_off = true;
    auto const changed = run_settings_update(*exclusive, patch, false, wait);
    turning_off.reset();
    if (!changed) log_error(LogCategory::Core, "failed to turn TUN mode off: {}", changed.failure().full());
    needs_.events.post_notice(
        changed ? NoticeStatus::TunModeAutoDisabled : NoticeStatus::TunModeAutoDisableFailed, "");
}

}  // namespace tolmo
