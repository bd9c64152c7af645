/*
 * Keeps one record of how the core runs and of what is known about the companion service, and
 * sends it to the page. Public methods take the mutex, alter state_ and, where the page is to
 * know, publish before they let go of it. The private helpers expect it to be held, since it can't
 * be locked twice. Two counters sort out late news: the readiness word tells one core from the
 * next, and generation_ shows that something newer has overtaken a service reading.
 */
#include "core/runstate/run_state.h"

#include "brask-tolmo-logging/log.h"
#include "core/notify/page_events.h"

namespace tolmo {

namespace {

using enum ServiceHealthKind;

Failure operation_running() {
    return fail("service operation already running").with(Fault{FaultKind::ChangeUnderWay});
}

// Sets or clears the mark, then adds 2, which advances the count without touching bit 0. From 0, a
// ready core gets 3, its end gives 4 and the next core 7, so an old token doesn't match a later
// core.
Readiness next(Readiness readiness, bool is_ready) { return {((readiness.word & ~1ull) | is_ready) + 2}; }

}  // namespace

// The view is taken from state_ here, so callers finish all their changes first; otherwise the
// page would get a half-changed state.
void RunState::publish() const {
    needs_.on_publish();
    needs_.events.emit_tolmo_event<&TolmoEventPayloads::run_state>(state_.view());
}

void RunState::publish_run_state() const {
    std::lock_guard guard(mutex_);
    publish();
}

RunStateSnapshot RunState::snapshot_run_state() const {
    std::lock_guard guard(mutex_);
    return state_;
}

Result<RunStateSnapshot> RunState::current_run_state(Wait const& wait) const {
    std::unique_lock lock(mutex_);
    // The wait lets go of the mutex, so the operation can still change the state, and holds it
    // again when the condition is checked and state_ is copied.
    if (!wait_until(operation_ended_, lock, wait, [&] { return !state_.op_in_flight; }))
        return wait.failure();
    return state_;
}

Result<ServiceClassification> RunState::current_service_classification(Wait const& wait) const {
    return TRY(current_run_state(wait)).classification();
}

// The core

RunningMode RunState::get_running_mode() const {
    std::lock_guard guard(mutex_);
    return state_.mode;
}

Readiness RunState::readiness() const {
    std::lock_guard guard(mutex_);
    return state_.readiness;
}

// Gives a new token even if the mark was already set, which makes the earlier token stale. Nothing
// is published here; set_running_mode() does that afterwards.
Readiness RunState::mark_ready(LifecycleLock::Held const&) {
    std::lock_guard guard(mutex_);
    return state_.readiness = next(state_.readiness, true);
}

bool RunState::end_ready(Readiness token) {
    std::lock_guard guard(mutex_);
    // A token without the mark is refused even if it equals the current value, so the end of one
    // core's readiness is reported only once. The mode stays as it is.
    if (state_.readiness != token || !token.is_ready()) return false;
    state_.readiness = next(state_.readiness, false);
    return true;
}

void RunState::set_core_mode(RunningMode mode) {
    if (mode != state_.mode)
        log_info(LogCategory::Core, "Core running mode changed: {} -> {}", text_of(state_.mode),
                 text_of(mode));
    state_.mode = mode;
    // These facts belong to a running core, so they are cleared with it, before publish() sends
    // the view.
    if (mode == RunningMode::NotRunning) {
        state_.tun_active = state_.loading_providers = false;
        state_.closed_listeners.clear();
    }
    core_running = mode != RunningMode::NotRunning;
    publish();
}

void RunState::sync_core_running() {
    std::lock_guard guard(mutex_);
    core_running = state_.mode != RunningMode::NotRunning;
}

void RunState::set_running_mode(LifecycleLock::Held const&, RunningMode mode) {
    std::lock_guard guard(mutex_);
    failure_.reset();
    set_core_mode(mode);
}

void RunState::mark_core_not_running(LifecycleLock::Held const&, std::optional<CoreFailure> reason) {
    std::lock_guard guard(mutex_);
    // Without a reason, a failure recorded earlier stays.
    if (reason) failure_ = std::move(reason);
    // After end_ready() the mark is already gone, and the count isn't advanced again.
    if (state_.readiness.is_ready()) state_.readiness = next(state_.readiness, false);
    set_core_mode(RunningMode::NotRunning);
}

void RunState::record_core_failure(CoreFailure failure) {
    std::lock_guard guard(mutex_);
    if (state_.mode == RunningMode::NotRunning) failure_ = std::move(failure);
}

RunState::Start RunState::begin_start() {
    std::lock_guard guard(mutex_);
    state_.is_starting = true;
    // Only the outermost start is sent, and likewise its end: two nested starts take the count
    // through 1, 2, 1, 0, which publishes at the first 1 and at 0.
    if (++starts_ == 1) publish();
    return Start(this);
}

void RunState::end_start() {
    std::lock_guard guard(mutex_);
    state_.is_starting = --starts_ > 0;
    if (!state_.is_starting) publish();
}

void RunState::set_system_proxy(SystemProxyState state) {
    std::lock_guard guard(mutex_);
    if (std::exchange(state_.system_proxy, state) != state) publish();
}

void RunState::set_tun_active(bool active) {
    std::lock_guard guard(mutex_);
    active &= state_.mode != RunningMode::NotRunning;
    if (std::exchange(state_.tun_active, active) != active) publish();
}

bool RunState::set_loading_providers(Readiness core, bool loading) {
    std::lock_guard guard(mutex_);
    // The readiness is compared first, so news of another core returns before the exchange can
    // alter the flag.
    if (state_.readiness != core || std::exchange(state_.loading_providers, loading) == loading) return false;
    publish();
    return true;
}

void RunState::set_missing_geo_data(std::set<std::string> const& files, std::optional<Fault> fault) {
    std::optional<MissingGeoData> missing;
    if (!files.empty()) missing = {{files.begin(), files.end()}, std::move(fault)};
    std::lock_guard guard(mutex_);
    // A report without a fault doesn't wipe out the fault recorded for the same files. For a
    // different set of files it replaces the record, fault included.
    if (missing && !missing->fault && state_.missing_geo_data &&
        state_.missing_geo_data->files == missing->files)
        return;
    if (missing == state_.missing_geo_data) return;
    state_.missing_geo_data = std::move(missing);
    publish();
}

void RunState::keep_lost_nodes(std::function<bool(LostNode const&)> const& is_chosen) {
    std::lock_guard guard(mutex_);
    // The predicate runs with the mutex held, so it must not call back into RunState.
    if (std::erase_if(state_.lost_nodes, std::not_fn(is_chosen)) > 0) publish();
}

std::optional<CoreFailure> RunState::get_core_startup_error() const {
    std::lock_guard guard(mutex_);
    return failure_;
}

// The service

// Publishes, and returns true, only if that changes anything.
bool RunState::replace_service(StoredService service) {
    // Compares and replaces just the StoredService part of state_; the core's facts and
    // op_in_flight stay untouched.
    if (service == stored_service()) return false;
    stored_service() = std::move(service);
    publish();
    return true;
}

void RunState::set_service_health(ServiceHealth health) {
    std::lock_guard guard(mutex_);
    // Advanced even if the health turns out to be the same, since a probe claimed earlier is
    // outdated either way.
    ++generation_;
    replace_service({std::move(health)});
}

// A later claim outdates an earlier one too, so of two overlapping probes only the last to claim
// can store its result.
std::uint64_t RunState::claim_probe_generation() {
    std::lock_guard guard(mutex_);
    return ++generation_;
}

ServiceHealth RunState::set_service_health_if_current(ServiceHealth health, std::uint64_t claimed) {
    std::lock_guard guard(mutex_);
    if (claimed == generation_)
        replace_service({std::move(health)});
    else
        log_debug(LogCategory::Service, "discarding a stale service reading of {}; {} arrived while it ran",
                  debug_text(health), debug_text(state_.health));
    return state_.health;
}

bool RunState::set_pending_action(PendingAction action) {
    std::lock_guard guard(mutex_);
    ++generation_;
    // Read first, because the replacement below leaves sidecar_allowed false.
    bool const was_allowed = state_.sidecar_allowed;
    replace_service({state_.health, action});
    return was_allowed;
}

Result<> RunState::mark_install_required() {
    std::lock_guard guard(mutex_);
    if (state_.op_in_flight) return operation_running();
    // Only a plain NotInstalled, without a reason, action or allowance, becomes a pending
    // installation. Other states stay as they are, and the call still succeeds.
    if (stored_service() == StoredService{{NotInstalled}}) state_.pending = PendingAction::Install;
    if (state_.pending == PendingAction::Install) ++generation_;
    publish();
    return {};
}

bool RunState::allow_sidecar_unless_ready() {
    std::lock_guard guard(mutex_);
    if (state_.health.kind == Ready) return false;
    ++generation_;
    return replace_service({.health = state_.health, .sidecar_allowed = true});
}

Result<> RunState::allow_sidecar_continuation() {
    std::lock_guard guard(mutex_);
    if (state_.op_in_flight) return operation_running();
    bool const is_unusable = state_.health.kind != Unknown && state_.health.kind != Ready;
    bool const is_undecided = !state_.pending && !state_.sidecar_allowed;
    // Passes with an installation pending, whatever the health, or with nothing decided and a
    // health known to be bad. So NotInstalled alone passes, while Unknown alone, or a pending
    // action other than Install, is refused.
    if (state_.pending != PendingAction::Install && !(is_undecided && is_unusable))
        return fail("sidecar cannot be allowed from service state {}", debug_text(stored_service()));
    ++generation_;
    replace_service({.health = state_.health, .sidecar_allowed = true});
    return {};
}

bool RunState::revoke_sidecar_allowance() {
    std::lock_guard guard(mutex_);
    if (!state_.sidecar_allowed) return false;
    ++generation_;
    return replace_service({state_.health, state_.pending});
}

Result<> RunState::fall_back_to_sidecar(ServiceHealth health) {
    std::lock_guard guard(mutex_);
    // Storing the allowance would drop a pending action, so that is refused as well.
    if (state_.op_in_flight || state_.pending)
        return fail("cannot fall back while a service operation is pending");
    ++generation_;
    stored_service() = {.health = std::move(health), .sidecar_allowed = true};
    publish();
    return {};
}

Result<RunState::Operation> RunState::begin_service_operation() {
    std::lock_guard guard(mutex_);
    if (state_.op_in_flight) return operation_running();
    state_.op_in_flight = true;
    // A probe claimed before the operation can't store its result during or after it.
    ++generation_;
    publish();
    return Operation(this);
}

// The deleter of Operation calls this, and it takes the mutex, so an Operation must not end while
// that is held.
void RunState::end_service_operation() {
    std::lock_guard guard(mutex_);
    state_.op_in_flight = false;
    operation_ended_.notify_all();
    publish();
}

}  // namespace tolmo
