// The two ways from the companion service back to a sidecar.
#include "brask-tolmo-service-ipc/execution.h"
#include "core/manager/reconciler.h"
#include "core/manager/usable_runtime.h"
#include "core/notify/pending_failures.h"
#include "core/service/privileged_actions.h"
#include "feat/core_control.h"
#include "ipc/system_proxy_error.h"
#include "tracing-marlow/span.h"

namespace tolmo {

namespace {

// Tells from which states the program may go on with a sidecar. While the service runs the core,
// it never may. InstallRequired, SidecarAllowed and Unavailable permit it in any other mode.
// NotInstalled and NeedsReinstall do so only when no core runs: NotRunning with NotInstalled gives
// true, Sidecar with NotInstalled gives false.
bool may_continue(RunningMode mode, ServiceClassification::Kind status) {
    using enum ServiceClassification::Kind;
    if (mode == RunningMode::Service) return false;
    if (status == InstallRequired || status == SidecarAllowed || status == Unavailable) return true;
    return mode == RunningMode::NotRunning && (status == NotInstalled || status == NeedsReinstall);
}

}  // namespace

Result<> CoreControl::continue_with_sidecar(std::optional<std::string> const& rejection, Wait const& wait) {
    Span span("continue_with_sidecar");
    // After a rejected core nothing may keep the program from it.
    auto change = rejection ? needs_.config.begin_change(wait) : needs_.config.begin_update(wait);
    // A change that couldn't begin takes the same way as a failed one, so it also gets the context
    // and the record below.
    auto const settled =
        change ? needs_.changes.make(change.take(), wait,
                                     [&](Change& change) { return settle_on_sidecar(change, wait); })
               : change.failure();
    if (settled) return {};
    auto failure = settled.failure();
    if (rejection)
        failure =
            failure.context(fmt::format("Service core rejected: {}; Sidecar fallback failed", *rejection));
    // Recorded only if it left the program without a core. A failure of the system proxy, or one
    // with a core ready all the same, is just returned.
    if (!failure.find<SystemProxyError>() && !needs_.manager.core_is_ready())
        needs_.failures.set_sidecar_failure(failure);
    return failure;
}

// Reads the service's status inside the change and allows the sidecar only after
// check_continuation has agreed.
Result<> CoreControl::settle_on_sidecar(Change& change, Wait const& wait) {
    auto& run_state = needs_.run_state;
    auto const status = TRY(run_state.current_service_classification(wait));
    record_in_span("status", [&] { return debug_text(status); });
    TRY(check_continuation(run_state.get_running_mode(), status, wait));
    // An allowance that is already there isn't asked for again.
    if (status.kind != ServiceClassification::SidecarAllowed) TRY(run_state.allow_sidecar_continuation());
    auto const started = start_ready_sidecar(change, "Sidecar did not become ready", wait);
    // Any failure of the start takes the allowance back, including one that stood before this
    // call.
    if (!started) run_state.revoke_sidecar_allowance();
    return started;
}

Result<> CoreControl::check_continuation(RunningMode mode, ServiceClassification const& status,
                                         Wait const& wait) {
    if (!may_continue(mode, status.kind))
        return fail("Sidecar continuation is not allowed from {} / {}", text_of(mode), debug_text(status));
    // The handoff is checked only when no core runs; a mode that has passed the test above with a
    // running core needs none.
    return mode == RunningMode::NotRunning ? needs_.manager.check_sidecar_handoff_allowed(wait) : Result<>();
}

Result<> CoreControl::uninstall_service_and_start_sidecar(Wait const& wait) {
    Span span("uninstall_service_and_start_sidecar");
    // Held until this function returns, so no other holder of the lock can set up the service
    // between the removal and the sidecar's start.
    auto const only_setup = TRY(needs_.run_state.service_setup_lock.lock(wait));
    // Asked for before the change begins, so other changes aren't held up meanwhile.
    auto setup = ask_for_service_setup(PendingAction::Uninstall, wait);
    return needs_.changes.make(TRY(needs_.config.begin_change(wait)), wait, [&](Change& change) -> Result<> {
        // If the service can't be changed, this returns before a sidecar is started.
        TRY(needs_.manager.change_service(setup, wait));
        auto started =
            start_ready_sidecar(change, "Sidecar did not become ready after service uninstall", wait);
        // These two failures count as success for the caller; any other is returned.
        bool const another_has_core = !started && (started.failure().find<CoreStillRunning>() ||
                                                   started.failure().find<CoreExecutionBusy>());
        // The service has been removed all the same, and the run state says why no core runs.
        return another_has_core ? Result<>() : started;
    });
}

// The common end of both ways: build a configuration, start the core, make sure of the result and
// reconcile. Nothing is retried here, so the first failure ends it.
Result<> CoreControl::start_ready_sidecar(Change& change, std::string_view if_not_ready, Wait const& wait) {
    needs_.reconciler.drop_impossible_tun(change);
    TRY(needs_.usable_runtime.prepare(change, wait));
    TRY(needs_.manager.start_core(wait, "the user goes on without the companion service"));
    // A successful start isn't enough: the core must run as a sidecar and be ready. Otherwise the
    // caller's own message is the failure.
    if (needs_.run_state.get_running_mode() != RunningMode::Sidecar || !needs_.manager.core_is_ready())
        return fail("{}", if_not_ready);
    record_in_span("readiness_generation", needs_.run_state.readiness().word);
    return needs_.reconciler.reconcile(change, true, wait);
}

}  // namespace tolmo
