#include "feat/config_patch.h"

#include "brask-tolmo-draft/transaction.h"
#include "brask-tolmo-i18n/translation.h"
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

Result<> ConfigPatcher::patch_tolmo(ITolmo const& patch, Wait const& wait, bool not_save) {
    {
        auto held = TRY(needs_.config.config_change_lock.lock(wait));
        auto guard = TRY(needs_.updater.begin_update());
        TRY(run_settings_update({std::move(held), std::move(guard)}, patch, not_save, wait));
    }
    if (patch.enable_tun_mode) reconcile_tun_mode(wait);
    return {};
}

Result<> ConfigPatcher::run_settings_update(ExclusiveUpdate const& exclusive, ITolmo const& patch,
                                            bool not_save, Wait const& wait) {
    auto& settings = needs_.config.settings;
    auto following = marks_of(patch);
    // Settings that are stored already can't be taken back, so the tray must not keep the later effects off.
    auto const tolerated = not_save ? effects(TrayMenu, TrayIcon, TrayClickEvent) : effects();
    desktop_effects_ = 0;
    auto const changed =
        execute_config_update(exclusive, settings, [&](ConfigUpdateGuard const& guard) -> Result<> {
            settings.draft_mut([&](ITolmo& draft) { merge(draft, patch); });
            TRY(apply_effects(guard, following, tolerated, patch, wait));
            return not_save ? Result<>() : save_settings(*settings.latest());
        });
    if (!changed) undo_desktop_effects(wait);
    needs_.finish_shell_effects(patch, changed.ok());
    TRY(changed);
    if (patch.auto_check_update == false) needs_.cancel_silent_update();
    if (following & effects(UpdateCoreConfig)) needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    if (following & effects(AutoBackup)) needs_.update_auto_backup();
    needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
    return {};
}

Result<> ConfigPatcher::patch_brask_config(Mapping const& patch, Wait const& wait) {
    auto& core = needs_.config.core_config;
    auto held = needs_.config.config_change_lock.try_lock();
    if (!held) return fail("configuration update is already running");
    auto update = TRY(needs_.updater.begin_update());
    TRY(execute_config_update({*std::move(held), std::move(update)}, core,
                              [&](ConfigUpdateGuard const& guard) -> Result<> {
                                  core.draft_mut([&](IBraskTemp& draft) { draft.patch_config(patch); });
                                  TRY(apply_effects(guard, core_config_patch_effects(patch),
                                                    effects(TrayMenu, TrayIcon), {}, wait));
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

// In the order of SettingsEffect, up to the first failure. That of a `tolerated` tray effect is only logged.
Result<> ConfigPatcher::apply_effects(ConfigUpdateGuard const& guard, std::uint32_t all,
                                      std::uint32_t tolerated, ITolmo const& patch, Wait const& wait) {
    for (auto rest = all; rest != 0; rest &= rest - 1) {
        auto const effect = static_cast<SettingsEffect>(std::countr_zero(rest));
        auto const applied = apply_settings_effect(guard, effect, patch, wait);
        if (applied) continue;
        if (!(tolerated & effects(effect))) return applied;
        log_failure(LogCategory::Tray, applied.failure());
    }
    return {};
}

// Runs under the update guard, so no effect may call anything that takes it.
Result<> ConfigPatcher::apply_settings_effect(ConfigUpdateGuard const& guard, SettingsEffect effect,
                                              ITolmo const& patch, Wait const& wait) {
    switch (effect) {
        case RestartCore:
            TRY(needs_.generator.generate_runtime_config(wait));
            return needs_.updater.commit_runtime_after_apply(guard,
                                                             [&] { return needs_.restart_core(wait); });
        case UpdateCoreConfig:
            return needs_.updater.update_within(guard, wait);
        case AutoLaunch:
            return apply_auto_launch();
        case Language:
            set_language(*patch.language);
            break;
        case SystemProxy:
            return apply_system_proxy(patch, wait);
        case Hotkeys:
        case TrayMenu:
        case TrayIcon:
        case TrayTooltip:
        case TrayClickEvent:
        case LightweightMode:
            return needs_.apply_shell_effect(effect, patch, wait);
        case AppLogLevel:
            needs_.logs.reload_tracing_filter(patch.get_log_level());
            break;
        case LogFiles: {
            auto const rotation = needs_.config.settings.latest()->log_rotation();
            TRY(needs_.logs.update_rotation(rotation));
            needs_.update_service_log_writer(rotation, wait);
            break;
        }
        case AutoBackup:  // follows the commit
            break;
    }
    return {};
}

}  // namespace tolmo
