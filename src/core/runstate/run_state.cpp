#include "core/runstate/run_state.h"

#include "brask-tolmo-logging/log.h"
#include "core/notify/page_events.h"

namespace tolmo {

namespace {

using enum ServiceHealthKind;

Failure operation_running() {
    return fail("service operation already running").with(Fault{FaultKind::ChangeUnderWay});
}

Readiness next(Readiness readiness, bool is_ready) { return {((readiness.word & ~1ull) | is_ready) + 2}; }

}  // namespace

RunStateSnapshot RunState::snapshot() const {
    return {service_,          op_in_flight_,       starts_ > 0,           mode_,       needs_.is_admin,
            system_proxy_,     is_tun_active_,      is_loading_providers_, readiness_,  profile_problem_,
            closed_listeners_, missing_chain_node_, nodes_unused_,         lost_nodes_, missing_geo_data_};
}

void RunState::publish() const {
    needs_.on_publish();
    needs_.events.emit_tolmo_event<&TolmoEventPayloads::run_state>(snapshot().view());
}

void RunState::publish_run_state() const {
    std::lock_guard guard(mutex_);
    publish();
}

RunStateSnapshot RunState::snapshot_run_state() const {
    std::lock_guard guard(mutex_);
    return snapshot();
}

Result<RunStateSnapshot> RunState::current_run_state(Wait const& wait) const {
    std::unique_lock lock(mutex_);
    if (!wait_until(operation_ended_, lock, wait, [&] { return !op_in_flight_; })) return wait.failure();
    return snapshot();
}

Result<ServiceClassification> RunState::current_service_classification(Wait const& wait) const {
    return TRY(current_run_state(wait)).classification();
}

// The core

RunningMode RunState::get_running_mode() const {
    std::lock_guard guard(mutex_);
    return mode_;
}

Readiness RunState::readiness() const {
    std::lock_guard guard(mutex_);
    return readiness_;
}

Readiness RunState::mark_ready(LifecycleLock::Held const&) {
    std::lock_guard guard(mutex_);
    return readiness_ = next(readiness_, true);
}

bool RunState::end_ready(Readiness token) {
    std::lock_guard guard(mutex_);
    if (readiness_ != token || !token.is_ready()) return false;
    readiness_ = next(readiness_, false);
    return true;
}

void RunState::set_core_mode(RunningMode mode) {
    if (mode != mode_)
        log_info(LogCategory::Core, "Core running mode changed: {} -> {}", text_of(mode_), text_of(mode));
    mode_ = mode;
    if (mode == RunningMode::NotRunning) {
        is_tun_active_ = is_loading_providers_ = false;
        closed_listeners_.clear();
    }
    core_running = mode != RunningMode::NotRunning;
    publish();
}

void RunState::sync_core_running() {
    std::lock_guard guard(mutex_);
    core_running = mode_ != RunningMode::NotRunning;
}

void RunState::set_running_mode(LifecycleLock::Held const&, RunningMode mode) {
    std::lock_guard guard(mutex_);
    failure_.reset();
    set_core_mode(mode);
}

void RunState::mark_core_not_running(LifecycleLock::Held const&, std::optional<CoreFailure> reason) {
    std::lock_guard guard(mutex_);
    if (reason) failure_ = std::move(reason);
    if (readiness_.is_ready()) readiness_ = next(readiness_, false);
    set_core_mode(RunningMode::NotRunning);
}

void RunState::record_core_failure(CoreFailure failure) {
    std::lock_guard guard(mutex_);
    if (mode_ == RunningMode::NotRunning) failure_ = std::move(failure);
}

RunState::Start RunState::begin_start() {
    std::lock_guard guard(mutex_);
    if (++starts_ == 1) publish();
    return Start(this);
}

void RunState::end_start() {
    std::lock_guard guard(mutex_);
    if (--starts_ == 0) publish();
}

void RunState::set_system_proxy(SystemProxyState state) {
    std::lock_guard guard(mutex_);
    if (std::exchange(system_proxy_, state) != state) publish();
}

void RunState::set_tun_active(bool active) {
    std::lock_guard guard(mutex_);
    active &= mode_ != RunningMode::NotRunning;
    if (std::exchange(is_tun_active_, active) != active) publish();
}

bool RunState::set_loading_providers(Readiness core, bool loading) {
    std::lock_guard guard(mutex_);
    if (readiness_ != core || std::exchange(is_loading_providers_, loading) == loading) return false;
    publish();
    return true;
}

void RunState::set_profile_problem(std::optional<ProfileProblem> problem) {
    std::lock_guard guard(mutex_);
    if (problem == profile_problem_) return;
    profile_problem_ = std::move(problem);
    publish();
}

void RunState::set_nodes_unused(bool unused) {
    std::lock_guard guard(mutex_);
    if (std::exchange(nodes_unused_, unused) != unused) publish();
}

void RunState::set_missing_chain_node(std::optional<std::string> name) {
    std::lock_guard guard(mutex_);
    if (name == missing_chain_node_) return;
    missing_chain_node_ = std::move(name);
    publish();
}

void RunState::set_missing_geo_data(std::set<std::string> const& files, std::optional<Fault> fault) {
    std::optional<MissingGeoData> missing;
    if (!files.empty()) missing = {{files.begin(), files.end()}, std::move(fault)};
    std::lock_guard guard(mutex_);
    if (missing && !missing->fault && missing_geo_data_ && missing_geo_data_->files == missing->files) return;
    if (missing == missing_geo_data_) return;
    missing_geo_data_ = std::move(missing);
    publish();
}

void RunState::set_lost_nodes(std::vector<LostNode> nodes) {
    std::lock_guard guard(mutex_);
    if (nodes == lost_nodes_) return;
    lost_nodes_ = std::move(nodes);
    publish();
}

void RunState::keep_lost_nodes(std::function<bool(LostNode const&)> const& is_chosen) {
    std::lock_guard guard(mutex_);
    if (std::erase_if(lost_nodes_, std::not_fn(is_chosen)) > 0) publish();
}

void RunState::set_closed_listeners(std::vector<ClosedListener> listeners) {
    std::lock_guard guard(mutex_);
    if (listeners == closed_listeners_) return;
    closed_listeners_ = std::move(listeners);
    publish();
}

std::optional<CoreFailure> RunState::get_core_startup_error() const {
    std::lock_guard guard(mutex_);
    return failure_;
}

// The service

// Publishes, and returns true, only if that changes anything.
bool RunState::replace_service(StoredService service) {
    if (service == service_) return false;
    service_ = std::move(service);
    publish();
    return true;
}

void RunState::set_service_health(ServiceHealth health) {
    std::lock_guard guard(mutex_);
    ++generation_;
    replace_service({std::move(health)});
}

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
                  debug_text(health), debug_text(service_.health));
    return service_.health;
}

bool RunState::set_pending_action(PendingAction action) {
    std::lock_guard guard(mutex_);
    ++generation_;
    bool const was_allowed = service_.sidecar_allowed;
    replace_service({service_.health, action});
    return was_allowed;
}

Result<> RunState::mark_install_required() {
    std::lock_guard guard(mutex_);
    if (op_in_flight_) return operation_running();
    if (service_ == StoredService{{NotInstalled}}) service_.pending = PendingAction::Install;
    if (service_.pending == PendingAction::Install) ++generation_;
    publish();
    return {};
}

bool RunState::allow_sidecar_unless_ready() {
    std::lock_guard guard(mutex_);
    if (service_.health.kind == Ready) return false;
    ++generation_;
    return replace_service({.health = service_.health, .sidecar_allowed = true});
}

Result<> RunState::allow_sidecar_continuation() {
    std::lock_guard guard(mutex_);
    if (op_in_flight_) return operation_running();
    bool const is_unusable = service_.health.kind != Unknown && service_.health.kind != Ready;
    bool const is_undecided = !service_.pending && !service_.sidecar_allowed;
    if (service_.pending != PendingAction::Install && !(is_undecided && is_unusable))
        return fail("sidecar cannot be allowed from service state {}", debug_text(service_));
    ++generation_;
    replace_service({.health = service_.health, .sidecar_allowed = true});
    return {};
}

bool RunState::revoke_sidecar_allowance() {
    std::lock_guard guard(mutex_);
    if (!service_.sidecar_allowed) return false;
    ++generation_;
    return replace_service({service_.health, service_.pending});
}

Result<> RunState::fall_back_to_sidecar(ServiceHealth health) {
    std::lock_guard guard(mutex_);
    if (op_in_flight_ || service_.pending)
        return fail("cannot fall back while a service operation is pending");
    ++generation_;
    service_ = {.health = std::move(health), .sidecar_allowed = true};
    publish();
    return {};
}

Result<RunState::Operation> RunState::begin_service_operation() {
    std::lock_guard guard(mutex_);
    if (op_in_flight_) return operation_running();
    op_in_flight_ = true;
    ++generation_;
    publish();
    return Operation(this);
}

void RunState::end_service_operation() {
    std::lock_guard guard(mutex_);
    op_in_flight_ = false;
    operation_ended_.notify_all();
    publish();
}

}  // namespace tolmo
