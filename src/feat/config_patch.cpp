/*
 * Applies a patch to the settings or to the core's base configuration as one transaction. Both
 * public ways in take the change lock and then the updater's guard, and end in
 * execute_config_update, which opens the drafts, remembers the files and runs a callback. The
 * callback edits the drafts, applies the effects and saves the files last. Success commits the
 * drafts; failure drops them and restores the files.
 */
#include "feat/config_patch.h"

#include "brask-tolmo-config-render/tun_check.h"
#include "brask-tolmo-draft/transaction.h"
#include "brask-tolmo-logging/log.h"
#include "config/snapshot.h"
#include "feat/port_patch.h"
#include "ipc/rollback_failure.h"
#include "utils/dirs.h"

namespace tolmo {

using enum SettingsEffect;

namespace {

// Only a patch that names "tun" is checked, so that a change of something else isn't refused for
// it. The patch is laid over a copy of the latest configuration, each top-level key replaced
// whole, and the first fault becomes the failure.
Result<> check_tun(Config const& config, Mapping const& patch) {
    if (!patch.contains("tun")) return {};
    auto wanted = config.core_config.latest()->config;
    for (auto const& [key, value] : patch) wanted.set(key, value);
    // A merge document may name the outgoing interface.
    if (auto const running = config.runtime.latest()->config; running && !wanted.contains("interface-name"))
        wanted.set("interface-name", (*running)["interface-name"]);
    auto const faults = find_tun_faults(wanted);
    return faults.empty() ? Result<>() : fail("{}", faults.front().reason);
}

Result<> patch_base_config_draft(Config& config, Mapping const& patch, Wait const& wait) {
    // Both checks come before the edit, while the latest configuration is still without the patch.
    // A refusal leaves this draft and the port override untouched.
    TRY(check_mixed_port(config, patch, wait));
    TRY(check_tun(config, patch));
    config.core_config.draft_mut([&](IBraskTemp& draft) { draft.patch_config(patch); });
    // The port that stood in for a taken one must not hide the user's new choice.
    if (config.core_config.latest()->mixed_port() != config.core_config.data()->mixed_port())
        config.runtime_mixed_port_override = 0;
    return {};
}

}  // namespace

// The task's callback uses the other members. tun_reconcile_ is declared last, so it is
// constructed after them and destroyed before them.
ConfigPatcher::ConfigPatcher(Needs needs)
    : needs_(std::move(needs)),
      tun_reconcile_(
          "tun-reconcile", [this](Wait const& wait) { reconcile_tun_mode(wait); },
          [] { log_error(LogCategory::Core, "TUN reconciliation panicked"); }) {}

Result<> ConfigPatcher::patch_tolmo(ITolmo const& patch, Wait const& wait) {
    // The change lock comes before the updater's guard here and in patch_brask_config. Keep that
    // order, since two orders could leave two changes waiting for each other.
    auto held = TRY(needs_.config.config_change_lock.lock(wait));
    auto guard = TRY(needs_.updater.begin_update());
    return patch_tolmo({std::move(held), std::move(guard)}, patch, wait, /*not_save=*/false);
}

Result<> ConfigPatcher::patch_tolmo(ExclusiveUpdate exclusive, ITolmo const& patch, Wait const& wait,
                                    bool not_save) {
    {
        // Takes over the lock and the guard so that they end with this block, before
        // reconcile_tun_mode runs. A failure releases them too.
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
    // Settings that are stored already can't be taken back, so no effect may keep the later ones off.
    EffectsRequest const request{
        .wanted = wanted,
        .tolerated = not_save ? effects(TrayMenu, TrayIcon, TrayClickEvent) : effects(),
        .goes_on_after_failure = not_save};
    // Lives outside the callback, since undo_effects needs it after the callback has failed.
    std::uint32_t applied = 0;
    // Restored settings come with a base configuration of their own.
    auto const ports = not_save ? Mapping() : base_config_ports(patch);
    auto const changed = execute_config_update(exclusive, [&](ConfigUpdateGuard const& guard) -> Result<> {
        if (!ports.empty()) TRY(patch_base_config_draft(needs_.config, ports, wait));
        settings.draft_mut([&](ITolmo& draft) { merge(draft, patch); });
        auto const outcome = apply_effects(guard, request, patch, wait);
        // Noted before the result is looked at: effects that ran ahead of the failing one must be
        // undone as well.
        applied = outcome.applied;
        if (!outcome.result) return outcome.result;
        // Files are written only after the effects have succeeded. If saving the settings fails
        // after this, the snapshot puts the core's file back.
        if (!ports.empty()) TRY(save_core_config(*needs_.config.core_config.latest()));
        return not_save ? Result<>() : save_settings(*settings.latest());
    });
    // A new core has set the desktop's proxy from the draft, even if that effect's own turn never came.
    if (applied & effects(RestartCore, UpdateCoreConfig)) applied |= wanted & effects(SystemProxy);
    // By now execute_config_update has dropped the drafts, so the effects are applied again from
    // the committed values. The caller's guard is still held.
    if (!changed) undo_effects(exclusive.guard, applied, wait);
    // Runs after success and failure alike, so it must stay ahead of the TRY that returns the
    // failure. What follows that is only for a committed change.
    needs_.finish_shell_effects(patch, changed.ok());
    TRY(changed);
    if (patch.auto_check_update == false) needs_.cancel_silent_update();
    if ((wanted & effects(UpdateCoreConfig)) || !ports.empty())
        needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    if (wanted & effects(AutoBackup)) needs_.update_auto_backup();
    needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
    return {};
}

Result<> ConfigPatcher::patch_brask_config(Mapping const& patch, Wait const& wait) {
    auto& config = needs_.config;
    auto held = config.config_change_lock.try_lock();
    if (!held) return fail("configuration update is already running");
    auto update = TRY(needs_.updater.begin_update());
    // A port in the patch belongs in the settings too. If there is one, both drafts are edited,
    // both files saved and both refreshes announced.
    auto const ports = settings_ports(patch);
    auto const change = [&](ConfigUpdateGuard const& guard) -> Result<> {
        TRY(patch_base_config_draft(config, patch, wait));
        if (ports) config.settings.draft_mut([&](ITolmo& draft) { merge(draft, *ports); });
        EffectsRequest const request{.wanted = core_config_patch_effects(patch),
                                     .tolerated = effects(TrayMenu, TrayIcon)};
        TRY(apply_effects(guard, request, {}, wait).result);
        TRY(save_core_config(*config.core_config.latest()));
        return ports ? save_settings(*config.settings.latest()) : Result<>();
    };
    // The lock and the guard move into a temporary that ends with this statement, so they are
    // released before the refreshes are announced.
    TRY(execute_config_update({*std::move(held), std::move(update)}, change));
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    if (ports) needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
    return {};
}

// `change` edits the drafts, does what follows from them and saves their files.
Result<> ConfigPatcher::execute_config_update(
    ExclusiveUpdate const& exclusive, std::function<Result<>(ConfigUpdateGuard const&)> const& change) {
    auto& runtime = needs_.config.runtime;
    // Optional, so that a failure can end the transaction early, before the files are restored and
    // the caller undoes effects.
    auto drafts = std::optional(
        TRY(begin_layer_transaction({&needs_.config.core_config, &needs_.config.settings, &runtime})));
    auto const running = runtime.data();
    // The override belongs to no layer, so dropping the drafts wouldn't bring it back. If it was
    // 7898 and patch_base_config_draft set it to 0 for a new port, a failure makes it 7898 again.
    auto const earlier_override = needs_.config.runtime_mixed_port_override.load();
    // Must come before `change`, which saves files. If the capture fails, nothing has been edited
    // yet.
    auto snapshot = TRY(ConfigSnapshot::capture());

    auto changed = change(exclusive.guard);
    if (changed) {
        commit_layer_transaction(*std::move(drafts));
        return {};
    }
    drafts.reset();
    needs_.config.runtime_mixed_port_override = earlier_override;
    if (runtime.data() != running) {
        // The core has already gone over to a new configuration, and keeps its file.
        snapshot.forget(TRY(runtime_config_path()));
        needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    }
    // If the files can't be restored either, the caller gets both failures, with the one that
    // began it first.
    if (auto restored = snapshot.restore(); !restored)
        return attach_rollback_failure(changed.failure(), restored.failure());
    return changed;
}

}  // namespace tolmo
