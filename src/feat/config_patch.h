// Changes of the settings and of the core's base configuration. Each is made as a whole: what is stored,
// what follows from it in the running program, and the files.
//
//     ITolmo patch;
//     patch.enable_system_proxy = true;
//     TRY(patcher.patch_tolmo(patch, wait));
//
// A change edits the layer's draft, applies the effects that its keys select (config/settings_effect.h),
// saves the file and commits. After a failure the draft is discarded, the files are restored, and the effects
// that had run are applied again with the committed values. Only a core that has already taken the new
// configuration keeps it. A port is changed in both documents (feat/port_patch.h).
#pragma once

#include "brask-tolmo-logging/logging_state.h"
#include "brask-tolmo-task/triggered_task.h"
#include "core/manager/runtime_updater.h"
#include "core/notify/page_events.h"
#include "ipc/command_failure.h"

namespace tolmo {

class ConfigPatcher {
public:
    struct Needs {
        Config& config;
        RuntimeUpdater& updater;
        PageEvents& events;
        LoggingState& logs;
        RunState& run_state;
        std::function<Result<>(Wait const&)> restart_core = {};  // CoreManager::restart_core_inner
        // CoreManager::apply_proxy_settings
        std::function<Result<>(Wait const&, FailedOperation)> apply_proxy_settings = {};
        std::function<void(LogRotation, Wait const&)> update_service_log_writer = [](LogRotation,
                                                                                     Wait const&) {};
        // After a commit. Neither waits.
        std::function<void()> cancel_silent_update = [] {};
        std::function<void()> update_auto_backup = [] {};
        // ShellEffects::apply and ShellEffects::finish
        std::function<Result<>(SettingsEffect, ITolmo const& patch, Wait const&)> apply_shell_effect =
            [](auto&&...) { return Result<>(); };
        std::function<void(ITolmo const& patch, bool committed)> finish_shell_effects = [](auto&&...) {};
    };
    explicit ConfigPatcher(Needs needs);

    // Waits for a change that is under way.
    Result<> patch_tolmo(ITolmo const& patch, Wait const& wait);
    // As the last step of a larger change. `not_save` is for a caller that has written "tolmo.yaml" itself.
    Result<> patch_tolmo(ExclusiveUpdate exclusive, ITolmo const& patch, Wait const& wait, bool not_save);
    // Refuses while another change is under way.
    Result<> patch_brask_config(Mapping const& patch, Wait const& wait);

    // Has TUN mode turned off in the background, if it can't work (tun_reconcile.cpp). Never waits.
    void trigger_tun_reconcile();

private:
    void reconcile_tun_mode(Wait const& wait);
    Result<> run_settings_update(ExclusiveUpdate const& exclusive, ITolmo const& patch, bool not_save,
                                 Wait const& wait);
    Result<> execute_config_update(ExclusiveUpdate const& exclusive,
                                   std::function<Result<>(ConfigUpdateGuard const&)> const& change);

    // In config_patch_effects.cpp. The numbers are sets made by `effects()`.
    struct EffectsRequest {
        std::uint32_t wanted;
        std::uint32_t tolerated;  // tray effects whose failure is only logged
        bool goes_on_after_failure = false;
    };
    struct EffectsOutcome {
        Result<> result;  // the first failure, if there was one
        std::uint32_t applied = 0;
    };
    EffectsOutcome apply_effects(ConfigUpdateGuard const& guard, EffectsRequest const& request,
                                 ITolmo const& patch, Wait const& wait);
    void undo_effects(ConfigUpdateGuard const& guard, std::uint32_t applied, Wait const& wait);
    Result<> apply_settings_effect(ConfigUpdateGuard const& guard, SettingsEffect effect, ITolmo const& patch,
                                   Wait const& wait);

    Needs const needs_;
    std::atomic<bool> is_turning_tun_off_ = false;
    TriggeredTask tun_reconcile_;
};

}  // namespace tolmo
