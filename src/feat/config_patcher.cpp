/*
 * Carries out changes of the settings and of the core's base configuration: drafts are edited, the
 * effects that the patched keys select are applied, and only then is the change committed.
 * Settings patches, from patch_tolmo as from toggle, go through run_settings_update; core patches
 * have their own path in patch_brask_config. Both use patch_base_config_draft for keys of the
 * core, which is how a port reaches both documents. Pages are told to refresh once the new values
 * are in force.
 */
#include "feat/config_patcher.h"

#include "brask-tolmo-config-render/tun_check.h"
#include "brask-tolmo-logging/log.h"
#include "core/runstate/run_state.h"
#include "core/update/update_control.h"
#include "feat/port_patch.h"

namespace tolmo {

using enum SettingsEffect;

namespace {

// After a failure, Changes::make brings core and desktop back itself.
constexpr auto followed_by_changes = effects(UpdateCoreConfig, SystemProxy);
// Where this set is tolerated, a tray that can't be redrawn doesn't fail the change.
// run_settings_update doesn't pass it, so there such a failure undoes the whole patch.
constexpr auto in_tray = effects(TrayMenu, TrayIcon, TrayClickEvent);

// Judges the configuration as it would be after the patch, on a copy, so the draft stays
// untouched. A patch without `tun` isn't checked here, and of several faults the first one is
// reported.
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

// Edits the core's draft but neither applies nor commits it; that is left to the caller, which
// must hold a change.
Result<> patch_base_config_draft(Config& config, RunState const& run_state, Mapping const& patch,
                                 Wait const& wait) {
    bool const core_is_root = run_state.get_running_mode() == RunningMode::Service;
    TRY(check_ports(config, patch, core_is_root, wait));
    TRY(check_tun(config, patch));
    // What the next start would not read from the file must not be in use until then.
    if (auto const lost = IBraskTemp{patch}.remove_unusable_values(); !lost.empty())
        return fail("{}: {}", lost.front().where, lost.front().problem);
    // Reached only when ports, TUN and values have passed, so a refused patch leaves this draft as
    // it was.
    config.core_config.draft_mut([&](IBraskTemp& draft) {
        draft.patch_config(patch);
        draft.complete();
    });
    // The port that stood in for a taken one must not hide the user's choice, which may be the earlier port.
    if (patch.contains("mixed-port")) config.runtime_mixed_port_override = 0;
    return {};
}

}  // namespace

Result<> ConfigPatcher::patch_tolmo(ITolmo const& patch, Wait const& wait) {
    auto change = TRY(needs_.config.begin_update_after_others(wait));
    // Takes the change as a parameter, because the outer one is moved away when `make` runs this.
    auto const update = [&](Change& change) { return run_settings_update(change, patch, wait); };
    // With the rest, such as the colours, core and desktop have nothing to do, and either may be slow to answer.
    if (!(marks_of(patch) & followed_by_changes)) return update(change);
    return needs_.changes.make(std::move(change), wait, update);
}

// `is_on` is asked inside the change, after earlier ones have ended. If it reads the stored
// switch, two quick toggles from off give on and then off, instead of on twice.
Result<bool> ConfigPatcher::toggle(std::optional<bool> ITolmo::* flag, std::function<bool()> const& is_on,
                                   Wait const& wait) {
    return needs_.changes.make(TRY(needs_.config.begin_change(wait)), wait,
                               [&](Change& change) -> Result<bool> {
                                   ITolmo patch;
                                   patch.*flag = !is_on();
                                   TRY(run_settings_update(change, patch, wait));
                                   return *(patch.*flag);
                               });
}

Result<> ConfigPatcher::apply_stored_settings(Change& change, ITolmo const& earlier, Wait const& wait) {
    auto const settings = needs_.config.settings.data();
    // The union matters for a key that only `earlier` had set: by the new settings alone its
    // effect wouldn't be selected, and the old state would stay in the program.
    auto const wanted = marks_of(earlier) | marks_of(*settings);
    auto const applied = follow_committed_settings(change, wanted, wait);
    // Runs even if an effect has failed, since the settings are committed either way.
    finish_settings_change(wanted, *settings);
    return applied;
}

// One effect may fail and the others are applied all the same, since these settings are in force.
Result<> ConfigPatcher::follow_committed_settings(Change const& change, std::uint32_t wanted,
                                                  Wait const& wait) {
    // The committed settings also serve as the patch, so a proxy failure is named after the stored
    // switch.
    return apply_effects(change, {.wanted = wanted, .tolerated = in_tray, .goes_on_after_failure = true},
                         *needs_.config.settings.data(), wait);
}

Result<> ConfigPatcher::run_settings_update(Change& change, ITolmo const& patch, Wait const& wait) {
    auto const wanted = marks_of(patch);
    auto const ports = base_config_ports(patch);
    // A lambda, so that each early return by TRY ends at the one place below that undoes the
    // change.
    auto const make = [&]() -> Result<> {
        // The ports come first, as their checks may refuse the patch before the settings draft is
        // edited.
        if (!ports.empty()) TRY(patch_base_config_draft(needs_.config, needs_.run_state, ports, wait));
        needs_.config.settings.draft_mut([&](ITolmo& draft) { merge(draft, patch); });
        // Before the commit, since a failed effect must still be able to stop the new settings
        // from being stored.
        TRY(apply_effects(change, {.wanted = wanted}, patch, wait));
        return change.commit();
    };
    if (auto const changed = make(); !changed) {
        // The discard has to precede the effects: they read the latest settings, which would
        // otherwise still be the refused draft. If `wanted` holds Language and SystemProxy, only
        // Language is applied again here.
        change.discard();
        auto const undone = follow_committed_settings(change, wanted & ~followed_by_changes, wait);
        if (!undone)
            log_error(LogCategory::Config,
                      "the program does not follow its settings after a failed change: {}",
                      undone.failure().full());
        // The caller gets the cause of the failed change; a failure while undoing it is only
        // logged.
        return changed;
    }
    finish_settings_change(wanted, patch);
    return {};
}

void ConfigPatcher::finish_settings_change(std::uint32_t effects_of_change, ITolmo const& patch) {
    // An unset key compares unequal to false, so a patch that doesn't mention the update check
    // cancels nothing.
    if (patch.auto_check_update == false) needs_.updates.cancel_silent_update();
    if (effects_of_change & effects(UpdateCoreConfig))
        needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
}

Result<> ConfigPatcher::patch_brask_config(Mapping const& patch, Wait const& wait) {
    auto& config = needs_.config;
    auto const ports = settings_ports(patch);
    return needs_.changes.make(TRY(config.begin_update(wait)), wait, [&](Change& change) -> Result<> {
        TRY(patch_base_config_draft(config, needs_.run_state, patch, wait));
        if (ports) config.settings.draft_mut([&](ITolmo& draft) { merge(draft, *ports); });
        // The empty patch doesn't mention the proxy switch, so a proxy failure is reported as one
        // of restoring it.
        TRY(apply_effects(change, {.wanted = core_config_patch_effects(patch), .tolerated = in_tray}, {},
                          wait));
        // The refresh follows the commit, so a page that reads again at once doesn't get the
        // earlier values.
        TRY(change.commit());
        needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
        if (ports) needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
        return {};
    });
}

}  // namespace tolmo
