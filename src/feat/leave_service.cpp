// The two ways from the companion service back to a sidecar.
#include "core/manager/sidecar.h"
#include "core/notify/pending_failures.h"
#include "core/proxy_control/proxy_control.h"
#include "core/service/service_mode.h"
#include "feat/core_control.h"
#include "feat/tun_setting.h"
#include "ipc/rollback_failure.h"
#include "ipc/system_proxy_error.h"
#include "tracing-marlow/span.h"

namespace tolmo {

namespace {

// Never while the service runs the core. InstallRequired, SidecarAllowed and Unavailable permit it
// in any other mode, NotInstalled and NeedsReinstall only while no core runs: NotRunning with
// NotInstalled gives true, Sidecar with NotInstalled false.
bool may_continue(RunningMode mode, ServiceClassification::Kind status) {
    using enum ServiceClassification::Kind;
    if (mode == RunningMode::Service) return false;
    if (status == InstallRequired || status == SidecarAllowed || status == Unavailable) return true;
    return mode == RunningMode::NotRunning && (status == NotInstalled || status == NeedsReinstall);
}

// For a draft that no core has started with: it was never checked, and left in place it could make every restart
// fail. The TUN setting isn't rolled back, so the previous configuration has to follow it.
void return_to_committed_runtime(Config& config) {
    // The draft must go first, since the edit below is to start from the committed configuration
    // and is applied at once. With TUN on in the committed settings, that configuration already
    // fits.
    config.runtime.discard();
    if (config.settings.data()->enable_tun_mode.value_or(false)) return;
    config.runtime.draft_mut([](IRuntime& runtime) {
        if (runtime.config) disable_tun_for_sidecar(*runtime.config);
    });
    config.runtime.apply();
}

}  // namespace

// Adds the service's rejection, if there was one, to the failure, so that both causes reach the
// reader.
Result<> CoreControl::continue_with_sidecar(std::optional<std::string> const& rejection, Wait const& wait) {
    Span span("continue_with_sidecar");
    auto const settled = settle_on_sidecar(wait);
    if (settled) return {};
    auto failure = settled.failure();
    if (rejection)
        failure =
            failure.context(fmt::format("Service core rejected: {}; Sidecar fallback failed", *rejection));
    // Failures of the system proxy are returned but not recorded as a sidecar failure.
    if (!failure.find<SystemProxyError>()) needs_.failures.set_sidecar_failure(failure.full());
    return failure;
}

Result<> CoreControl::settle_on_sidecar(Wait const& wait) {
    auto& run_state = needs_.run_state;
    // The order is updater, configuration, lifecycle, as in uninstall_service_and_start_sidecar.
    // Taking them in another order could let the two wait for each other for ever.
    auto const guard = TRY(needs_.updater.begin_update());
    // Optional, so that it can be released before the others.
    auto changing = std::optional(TRY(needs_.config.config_change_lock.lock(wait)));
    auto const held = TRY(run_state.lifecycle_lock.lock(wait));

    auto const status = TRY(run_state.current_service_classification(wait));
    record_in_span("status", [&] { return debug_text(status); });
    auto const mode = run_state.get_running_mode();
    TRY(check_continuation(mode, status, wait));
    // From here on the allowance is in force, so the failures of preparing and of starting below
    // both revoke it.
    if (status.kind != ServiceClassification::SidecarAllowed) TRY(run_state.allow_sidecar_continuation());

    auto const prepared = prepare_runtime_for_sidecar(*changing, wait);
    // The settings are written and the configuration is generated, so other changes needn't wait
    // while the sidecar starts. The lifecycle lock stays held.
    changing.reset();
    if (!prepared) {
        run_state.revoke_sidecar_allowance();
        return prepared;
    }
    needs_.proxy.stop_guard_exclusive(wait);
    // The generated configuration is committed only if no core ran before; otherwise
    // start_ready_sidecar goes back to the committed one.
    auto const started =
        start_ready_sidecar(held, mode == RunningMode::NotRunning, "Sidecar did not become ready", wait);
    if (started) return {};
    run_state.revoke_sidecar_allowance();
    return roll_back(held, started.failure(), wait);
}

Result<> CoreControl::uninstall_service_and_start_sidecar(Wait const& wait) {
    Span span("uninstall_service_and_start_sidecar");
    auto const guard = TRY(needs_.updater.begin_update());
    auto const changing = TRY(needs_.config.config_change_lock.lock(wait));
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    // If the core can't be stopped, this returns without a rollback, as nothing has been replaced
    // yet.
    TRY(needs_.manager.stop_core_while_locked(held, wait));
    // The lambda gathers the failures of all steps after the stop into one result, so that none of
    // them can bypass roll_back.
    auto const replaced = [&]() -> Result<> {
        TRY(needs_.service.settle_after_service_operation(held, PendingAction::Uninstall, wait));
        TRY(prepare_runtime_for_sidecar(changing, wait));
        // An administrator keeps TUN, with which a start would ask to install the service again.
        if (needs_.config.settings.latest()->enable_tun_mode == true) needs_.run_state.allow_sidecar();
        return start_ready_sidecar(held, true, "Sidecar did not become ready after service uninstall", wait);
    }();
    return replaced ? replaced : roll_back(held, replaced.failure(), wait);
}

Result<> CoreControl::check_continuation(RunningMode mode, ServiceClassification const& status,
                                         Wait const& wait) {
    if (!may_continue(mode, status.kind))
        return fail("Sidecar continuation is not allowed from {} / {}", text_of(mode), debug_text(status));
    // With no core running, the manager has to agree to the handoff as well.
    return mode == RunningMode::NotRunning ? needs_.manager.check_sidecar_handoff_allowed(wait) : Result<>();
}

Result<> CoreControl::prepare_runtime_for_sidecar(ConfigChangeLock::Held const& held, Wait const& wait) {
    // Comes before the generation, which is to see the setting as it will be. Both callers hold
    // the configuration lock, which writing the setting asks for.
    if (tun_must_be_turned_off(*needs_.config.settings.latest(), needs_.run_state.snapshot_run_state())) {
        record_in_span("tun_disabled", true);
        TRY(turn_off_tun_mode_setting(held, needs_.config, needs_.events));
    }
    return needs_.generator.generate_runtime_config(wait);
}

Result<> CoreControl::start_ready_sidecar(LifecycleLock::Held const& held, bool commit_runtime,
                                          std::string_view if_not_ready, Wait const& wait) {
    TRY(needs_.manager.start_core_inner(held, wait));
    auto const state = needs_.run_state.snapshot_run_state();
    // A start without failure isn't enough: the core must run as a sidecar and be ready. Until
    // then the new configuration stays a draft, which roll_back can discard.
    if (state.mode != RunningMode::Sidecar || !state.readiness.is_ready()) return fail("{}", if_not_ready);
    if (commit_runtime)
        needs_.config.runtime.apply();
    else
        return_to_committed_runtime(needs_.config);  // the sidecar ran already
    record_in_span("readiness_generation", state.readiness.word);
    // The proxy comes last, so that it isn't applied for a core that isn't ready. A failure here
    // sends both callers to roll_back too.
    return needs_.manager.apply_proxy_after_start(held, wait);
}

// Gives back the failure that led here even if the rollback succeeds, so callers still report it.
// If the rollback fails as well, its failure is attached to the first one and doesn't replace it.
Failure CoreControl::roll_back(LifecycleLock::Held const& held, Failure const& failure, Wait const& wait) {
    return_to_committed_runtime(needs_.config);
    auto const undone = needs_.manager.roll_back_sidecar_start(held, wait);
    if (undone) return failure;
    return attach_rollback_failure(failure, undone.failure())
        .context("failed to clear the proxy before rolling back");
}

}  // namespace tolmo
