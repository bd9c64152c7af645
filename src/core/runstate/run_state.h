// How the core runs, and what is known about the companion service. Every change is sent to the page.
//
//     auto held = TRY(run_state.lifecycle_lock.lock(wait));      // around every start and stop
//     auto token = run_state.mark_ready(held);
//     run_state.set_running_mode(held, RunningMode::Sidecar);
//
//     auto generation = run_state.claim_probe_generation();      // a result that comes too late is dropped
//     run_state.set_service_health_if_current(ask_the_service(), generation);
//
// One mutex guards it all, and events are posted under it, so they arrive in the order of the changes.
#pragma once

#include <functional>

#include "base/locks.h"
#include "core/runstate/health.h"

namespace tolmo {

class PageEvents;

using LifecycleLock = TaskLock<LockRank::CoreLifecycle>;
// Like an upgrade of the core, a setup of the service may wait for a password before it makes its change.
using ServiceSetupLock = TaskLock<LockRank::CoreUpgrading>;

class RunState {
    struct EndOperation {
        void operator()(RunState* state) const { state->end_service_operation(); }
    };
    struct EndStart {
        void operator()(RunState* state) const { state->end_start(); }
    };

public:
    struct Needs {
        PageEvents& events;
        bool is_admin;
        // Called with the mutex held after every change: it must neither wait nor call back.
        std::function<void()> on_publish = [] {};
    };
    explicit RunState(Needs needs) : needs_(std::move(needs)) { state_.is_admin = needs_.is_admin; }

    LifecycleLock lifecycle_lock;
    ServiceSetupLock service_setup_lock;
    // For the PAC route. It follows the mode, but is also cleared while the ports change.
    std::atomic<bool> core_running = false;
    void sync_core_running();  // makes it follow the mode again

    RunStateSnapshot snapshot_run_state() const;
    // These two wait for the end of a service operation, so never call them inside one.
    Result<RunStateSnapshot> current_run_state(Wait const& wait) const;
    Result<ServiceClassification> current_service_classification(Wait const& wait) const;
    // Sends the state again, for a page that may have missed events.
    void publish_run_state() const;

    // The core.
    RunningMode get_running_mode() const;
    Readiness readiness() const;
    Readiness mark_ready(LifecycleLock::Held const&);
    // Only if the readiness still is `token`; returns whether it was. Needs no lock.
    bool end_ready(Readiness token);
    void set_running_mode(LifecycleLock::Held const&, RunningMode mode);  // forgets the last failure
    // The reason, if there is one, is there once others see that no core runs: a start that they try then may leave its own.
    void mark_core_not_running(LifecycleLock::Held const&, std::optional<CoreFailure> reason = {});
    void record_core_failure(CoreFailure failure);  // dropped while a core runs
    void record_start_failure(Failure const& failure) {
        record_core_failure(core_failure::StartFailed{failure.full(), fault_of(failure)});
    }

    // A start is under way until this object ends, a restart's stop included. Starts may be nested.
    using Start = std::unique_ptr<RunState, EndStart>;
    Start begin_start();

    // What holds, whatever the settings ask for.
    void set_system_proxy(SystemProxyState state);
    void set_tun_active(bool active);  // our core has its device; never without a core
    // The core refuses connections until it has tried its providers. Dropped if another core runs by now. Returns whether
    // that changed anything.
    bool set_loading_providers(Readiness core, bool loading);
    // For the facts that have no function of their own.
    template <auto fact>
    void set(std::remove_cvref_t<decltype(std::declval<RunFacts>().*fact)> value) {
        std::lock_guard guard(mutex_);
        if (state_.*fact == value) return;
        state_.*fact = std::move(value);
        publish();
    }
    // Without a fault they are on their way, unless it is known that these files can't be had.
    void set_missing_geo_data(std::set<std::string> const& files, std::optional<Fault> fault);
    // For a change of the user's choices: forgets the nodes that are no longer chosen.
    void keep_lost_nodes(std::function<bool(LostNode const&)> const& is_chosen);
    std::optional<CoreFailure> get_core_startup_error() const;

    // The service. A new health ends a pending action and the sidecar's allowance.
    void set_service_health(ServiceHealth health);
    std::uint64_t claim_probe_generation();
    // Returns the health that is in effect afterwards.
    ServiceHealth set_service_health_if_current(ServiceHealth health, std::uint64_t claimed);
    bool set_pending_action(PendingAction action);  // returns whether the sidecar was allowed
    Result<> mark_install_required();

    bool allow_sidecar_unless_ready();  // returns whether that changed anything
    Result<> allow_sidecar_continuation();
    bool revoke_sidecar_allowance();  // returns whether it was allowed
    Result<> fall_back_to_sidecar(ServiceHealth health);

    // An installation, removal or repair. It ends with this object; a second one is refused.
    using Operation = std::unique_ptr<RunState, EndOperation>;
    Result<Operation> begin_service_operation();

private:
    void end_service_operation();
    void end_start();

    // With the mutex held.
    void publish() const;
    StoredService& stored_service() { return state_; }
    bool replace_service(StoredService service);
    void set_core_mode(RunningMode mode);

    Needs const needs_;
    mutable std::mutex mutex_;
    mutable std::condition_variable_any operation_ended_;
    RunStateSnapshot state_;
    std::uint64_t generation_ = 0;  // advanced by all that makes a running probe's result stale
    int starts_ = 0;
    std::optional<CoreFailure> failure_;
};

}  // namespace tolmo
