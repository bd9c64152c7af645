// Changes of the settings and of the core's base configuration. Each is made as a whole: what is stored,
// what follows from it in the running program, and the files. If any of that fails, all is as it was.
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
        RuntimeGenerator& generator;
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

    // Waits for a change that is under way. `not_save` is for a caller that has written "tolmo.yaml" itself.
    Result<> patch_tolmo(ITolmo const& patch, Wait const& wait, bool not_save = false);
    // Refuses while another change is under way.
    Result<> patch_brask_config(Mapping const& patch, Wait const& wait);

    // Has TUN mode turned off in the background, if it can't work. Never waits.
    void trigger_tun_reconcile();

private:
    void reconcile_tun_mode(Wait const& wait);
    Result<> run_settings_update(ExclusiveUpdate const& exclusive, ITolmo const& patch, bool not_save,
                                 Wait const& wait);
    Result<> execute_config_update(ExclusiveUpdate const& exclusive, ConfigLayer& layer,
                                   std::function<Result<>(ConfigUpdateGuard const&)> const& change);
    Result<> apply_effects(ConfigUpdateGuard const& guard, std::uint32_t all, std::uint32_t tolerated,
                           ITolmo const& patch, Wait const& wait);
    Result<> apply_settings_effect(ConfigUpdateGuard const& guard, SettingsEffect effect, ITolmo const& patch,
                                   Wait const& wait);

    // The effects that change the desktop, in desktop_effects.cpp.
    Result<> apply_auto_launch();
    Result<> apply_system_proxy(ITolmo const& patch, Wait const& wait);
    void undo_desktop_effects(Wait const& wait);

    Needs const needs_;
    std::uint32_t desktop_effects_ = 0;  // those that the change under way has run; under config_change_lock
    std::atomic<bool> is_turning_tun_off_ = false;
    TriggeredTask tun_reconcile_;
};

}  // namespace tolmo
