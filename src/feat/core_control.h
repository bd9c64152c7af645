// Whole acts on the core, each a change of its own.
//
//     TRY(control.init(wait));              // once, at the program's start
//     TRY(control.restart_core(wait, "the user wants it"));      // refused while another update is under way
#pragma once

#include "core/manager/changes.h"
#include "core/manager/core_manager.h"

namespace tolmo {

class MixedPortFallback;
class Reconciler;
class UsableRuntime;

class CoreControl {
public:
    struct Needs {
        Config& config;
        RunState& run_state;
        CoreManager& manager;
        RuntimeUpdater& updater;
        Validator& validator;
        UsableRuntime& usable_runtime;
        Reconciler& reconciler;
        Changes& changes;
        MixedPortFallback& port_fallback;
        PageEvents& events;
        PendingFailures& failures;
    };
    explicit CoreControl(Needs needs) : needs_(needs) {}

    // Builds the configuration that the first core starts with.
    Result<> prepare_runtime_config(Wait const& wait);
    // Returns whether a core runs.
    Result<bool> init(Wait const& wait);

    // The reason is for the log.
    Result<> restart_core(Wait const& wait, std::string_view reason);
    // A restart that must not be refused: it waits for the change under way. If no core runs after it, `undo` is called
    // before the old one is brought back. It doesn't fail because the desktop refuses its proxy setting.
    Result<> restart_core_after_change(
        Wait const& wait, std::string_view reason, std::function<void()> const& undo = [] {});
    // Goes over to another build, unless that doesn't run.
    Result<> change_core(std::string_view name, Wait const& wait);

    // In core_control_leave_service.cpp. `rejection` is why the service won't run the core, if it has said so.
    Result<> continue_with_sidecar(std::optional<std::string> const& rejection, Wait const& wait);
    Result<> uninstall_service_and_start_sidecar(Wait const& wait);

private:
    Result<> start_anew(Change& change, std::string_view reason, Wait const& wait);
    bool may_be_refused(Failure const& start);
    Result<> settle_on_sidecar(Change& change, Wait const& wait);
    Result<> check_continuation(RunningMode mode, ServiceClassification const& status, Wait const& wait);
    Result<> start_ready_sidecar(Change& change, std::string_view if_not_ready, Wait const& wait);

    Needs const needs_;
};

}  // namespace tolmo
