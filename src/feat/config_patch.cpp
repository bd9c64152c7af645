#include "feat/config_patch.h"

#include "brask-tolmo-draft/transaction.h"
#include "brask-tolmo-logging/log.h"
#include "config/snapshot.h"
#include "ipc/rollback_failure.h"
#include "utils/dirs.h"

namespace tolmo {

using enum SettingsEffect;

ConfigPatcher::ConfigPatcher(Needs needs)
    : needs_(std::move(needs)),
      tun_reconcile_(
          "tun-reconcile", [this](Wait const& wait) { reconcile_tun_mode(wait); },
          [] { log_error(LogCategory::Core, "TUN reconciliation panicked"); }) {}

Result<> ConfigPatcher::patch_tolmo(ITolmo const& patch, Wait const& wait) {
    auto held = TRY(needs_.config.config_change_lock.lock(wait));
    auto guard = TRY(needs_.updater.begin_update());
    return patch_tolmo({std::move(held), std::move(guard)}, patch, wait, /*not_save=*/false);
}

Result<> ConfigPatcher::patch_tolmo(ExclusiveUpdate exclusive, ITolmo const& patch, Wait const& wait,
                                    bool not_save) {
    {
        auto const until_done = std::move(exclusive);
        TRY(run_settings_update(until_done, patch, not_save, wait));
    }
    if (patch.enable_tun_mode) reconcile_tun_mode(wait);
    return {};
}

Result<> ConfigPatcher::run_settings_update(ExclusiveUpdate const& exclusive, ITolmo const& patch,
                                            bool not_save, Wait const& wait) {
    auto& settings = needs_.config.settings;
    auto const wanted = marks_of(patch);
    // Settings that are stored already can't be taken back, so the tray must not keep the later effects off.
    auto const tolerated = not_save ? effects(TrayMenu, TrayIcon, TrayClickEvent) : effects();
    std::uint32_t applied = 0;
    auto const changed =
        execute_config_update(exclusive, settings, [&](ConfigUpdateGuard const& guard) -> Result<> {
            settings.draft_mut([&](ITolmo& draft) { merge(draft, patch); });
            auto const outcome = apply_effects(guard, wanted, tolerated, patch, wait);
            applied = outcome.applied;
            if (!outcome.result) return outcome.result;
            return not_save ? Result<>() : save_settings(*settings.latest());
        });
    if (!changed) undo_effects(exclusive.guard, applied, wait);
    needs_.finish_shell_effects(patch, changed.ok());
    TRY(changed);
    if (patch.auto_check_update == false) needs_.cancel_silent_update();
    if (wanted & effects(UpdateCoreConfig)) needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    if (wanted & effects(AutoBackup)) needs_.update_auto_backup();
    needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
    return {};
}

Result<> ConfigPatcher::patch_brask_config(Mapping const& patch, Wait const& wait) {
    auto& core = needs_.config.core_config;
    auto held = needs_.config.config_change_lock.try_lock();
    if (!held) return fail("configuration update is already running");
    auto update = TRY(needs_.updater.begin_update());
    TRY(execute_config_update(
        {*std::move(held), std::move(update)}, core, [&](ConfigUpdateGuard const& guard) -> Result<> {
            core.draft_mut([&](IBraskTemp& draft) { draft.patch_config(patch); });
            TRY(apply_effects(guard, core_config_patch_effects(patch), effects(TrayMenu, TrayIcon), {}, wait)
                    .result);
            return save_core_config(*core.latest());
        }));
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    return {};
}

// `change` edits the layer's draft, does what follows from it and saves its file.
Result<> ConfigPatcher::execute_config_update(
    ExclusiveUpdate const& exclusive, ConfigLayer& layer,
    std::function<Result<>(ConfigUpdateGuard const&)> const& change) {
    auto& runtime = needs_.config.runtime;
    auto drafts = std::optional(TRY(begin_layer_transaction({&layer, &runtime})));
    auto const running = runtime.data();
    auto snapshot = TRY(ConfigSnapshot::capture());

    auto changed = change(exclusive.guard);
    if (changed) {
        commit_layer_transaction(*std::move(drafts));
        return {};
    }
    drafts.reset();
    if (runtime.data() != running) {
        // The core has already gone over to a new configuration, and keeps its file.
        snapshot.forget(TRY(runtime_config_path()));
        needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    }
    if (auto restored = snapshot.restore(); !restored)
        return attach_rollback_failure(changed.failure(), restored.failure());
    return changed;
}

}  // namespace tolmo
