#include "feat/config_patch.h"

#include "brask-tolmo-draft/transaction.h"
#include "brask-tolmo-i18n/translation.h"
#include "config/snapshot.h"
#include "ipc/rollback_failure.h"
#include "utils/dirs.h"

namespace tolmo {

using enum SettingsEffect;

Result<> ConfigPatcher::patch_tolmo(ITolmo const& patch, Wait const& wait) {
    auto& settings = needs_.config.settings;
    auto held = TRY(needs_.config.config_change_lock.lock(wait));
    auto following = marks_of(patch);
    desktop_effects_ = 0;
    auto const changed =
        execute_config_update(held, settings, [&](ConfigUpdateGuard const& guard) -> Result<> {
            settings.draft_mut([&](ITolmo& draft) { merge(draft, patch); });
            TRY(apply_effects(guard, following, patch, wait));
            return save_settings(*settings.latest());
        });
    if (!changed) undo_desktop_effects(wait);
    TRY(changed);
    if (following & effects(UpdateCoreConfig)) needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
    return {};
}

Result<> ConfigPatcher::patch_brask_config(Mapping const& patch, Wait const& wait) {
    auto& core = needs_.config.core_config;
    auto held = needs_.config.config_change_lock.try_lock();
    if (!held) return fail("configuration update is already running");
    TRY(execute_config_update(*held, core, [&](ConfigUpdateGuard const& guard) -> Result<> {
        core.draft_mut([&](IBraskTemp& draft) { draft.patch_config(patch); });
        TRY(apply_effects(guard, effects(UpdateCoreConfig), {}, wait));
        return save_core_config(*core.latest());
    }));
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    return {};
}

// `change` edits the layer's draft, does what follows from it and saves its file.
Result<> ConfigPatcher::execute_config_update(
    ConfigChangeLock::Held const&, ConfigLayer& layer,
    std::function<Result<>(ConfigUpdateGuard const&)> const& change) {
    auto const guard = needs_.updater.try_begin_update();
    if (!guard) return fail("configuration update is already running");
    auto& runtime = needs_.config.runtime;
    auto drafts = std::optional(TRY(begin_layer_transaction({&layer, &runtime})));
    auto const running = runtime.data();
    auto snapshot = TRY(ConfigSnapshot::capture());

    auto changed = change(guard);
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

// What a change brings about in the running program, in the order of SettingsEffect. Those without a line
// here concern what the program doesn't have yet, such as the tray.
Result<> ConfigPatcher::apply_effects(ConfigUpdateGuard const& guard, std::uint32_t all, ITolmo const& patch,
                                      Wait const& wait) {
    if (all & effects(RestartCore, UpdateCoreConfig)) TRY(update_core_config(guard, wait));
    if (all & effects(AutoLaunch)) TRY(apply_auto_launch());
    if (all & effects(Language)) set_language(*patch.language);
    if (all & effects(SystemProxy)) TRY(apply_system_proxy(patch, wait));
    if (all & effects(AppLogLevel)) needs_.logs.reload_tracing_filter(patch.get_log_level());
    if (all & effects(LogFiles))
        TRY(needs_.logs.update_rotation(needs_.config.settings.latest()->log_rotation()));
    return {};
}

Result<> ConfigPatcher::update_core_config(ConfigUpdateGuard const& guard, Wait const& wait) {
    TRY(needs_.generator.generate_runtime_config(wait));
    auto outcome = TRY(needs_.updater.apply_runtime_draft(guard, wait));
    if (!outcome.is_valid()) return fail("{}", outcome.text());
    return {};
}

}  // namespace tolmo
