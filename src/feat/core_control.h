// Whole acts on the core, each under the update guard.
//
//     TRY(control.init(wait));              // once, at the program's start
//     TRY(control.restart_core(wait));      // refused while the configuration is being updated
#pragma once

#include "core/manager/core_manager.h"
#include "core/manager/runtime_updater.h"

namespace tolmo {

class MixedPortFallback;

class CoreControl {
public:
    struct Needs {
        Config& config;
        RuntimeGenerator& generator;
        RunState& run_state;
        CoreManager& manager;
        RuntimeUpdater& updater;
        ServiceMode& service;
        ProxyControl& proxy;
        MixedPortFallback& port_fallback;
        PageEvents& events;
        PendingFailures& failures;
    };
    explicit CoreControl(Needs needs) : needs_(needs) {}

    // Waits for a running update instead of being refused. Returns whether a core runs.
    Result<bool> init(Wait const& wait);
    Result<> restart_core(Wait const& wait);
    // Stores the build and has it check the configuration; the caller restarts the core. There is no rollback.
    Result<> change_core(std::string_view name, Wait const& wait);

    // In leave_service.cpp. `rejection` is why the service won't run the core, if it has said so.
    Result<> continue_with_sidecar(std::optional<std::string> const& rejection, Wait const& wait);
    Result<> uninstall_service_and_start_sidecar(Wait const& wait);

private:
    Result<> settle_on_sidecar(Wait const& wait);
    Result<> check_continuation(RunningMode mode, ServiceClassification const& status, Wait const& wait);
    Result<> prepare_runtime_for_sidecar(ConfigChangeLock::Held const& held, Wait const& wait);
    Result<> start_ready_sidecar(LifecycleLock::Held const& held, bool commit_runtime,
                                 std::string_view if_not_ready, Wait const& wait);
    Failure roll_back(LifecycleLock::Held const& held, Failure const& failure, Wait const& wait);

    Needs const needs_;
};

}  // namespace tolmo
