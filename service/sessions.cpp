#include "service/sessions.h"

#include <algorithm>

#include "base/hex.h"
#include "base/print_error.h"
#include "base/secret.h"
#include "brask-tolmo-runtime-bundle/fake_addresses.h"
#include "service/runtime_folder.h"

namespace tolmo::service {

namespace {

// The core's log fills root's disk, so a user's limits have limits.
constexpr std::uint64_t largest_log_kib = 32 << 10;
constexpr std::uint64_t most_log_files = 32;

Denial not_the_owner() {
    return {service_code::not_active_owner, "the caller's session is not the active one"};
}

ProxyApplyOutcome proxy_is_not_ours() {
    return proxy_outcome::DirectFallback{
        "the proxy setting belongs to the user's session, not to the service"};
}

// A start would fail as well, so the running core must stay. In reply to a staging, the program takes only this
// code and `invalid_core_path` that way; after any other it replaces the core.
Result<> or_keep_core(Result<> const& done) {
    if (done) return {};
    return Denial{service_code::core_not_approved, done.failure().full()};
}

StageRuntimeOutcome restart_required(StageRejection const& reason) {
    StageRuntimeOutcome outcome;
    outcome.emplace<stage_outcome::RestartRequired>().reason = reason;
    return outcome;
}

}  // namespace

Sessions::Session::Session(Caller owner, std::string core_path, ApprovedCore program, LogRotation rotation)
    : owner(std::move(owner)),
      core_path(std::move(core_path)),
      program(std::move(program)),
      log(this->owner.user.uid, rotation),
      core(this->owner.user, this->program.name, log) {}

bool Sessions::Session::is_owned_by(Caller const& caller) const {
    return caller.user.uid == owner.user.uid && caller.app_data_dir == owner.app_data_dir;
}

std::shared_ptr<Sessions::Session> Sessions::current() const {
    std::lock_guard guard(mutex_);
    return session_;
}

Result<std::shared_ptr<Sessions::Session>> Sessions::proven_by(Caller const& caller,
                                                               std::uint16_t if_wrong_token) const {
    auto session = current();
    if (!session || !session->is_owned_by(caller) || !caller.session ||
        caller.session->generation != session->owner.session->generation)
        return not_the_owner();
    if (!is_same_secret(caller.session->token, session->owner.session->token))
        return Denial{if_wrong_token, "the session token does not match"};
    return session;
}

Result<std::shared_ptr<Sessions::Session>> Sessions::owned_by(Caller const& caller) const {
    if (caller.session) return proven_by(caller);
    auto session = current();
    if (!session || !session->is_owned_by(caller)) return not_the_owner();
    return session;
}

bool Sessions::is_busy() const {
    std::lock_guard guard(mutex_);
    return is_starting_ || (session_ && session_->core.status().service_state != ServiceState::Fatal);
}

Result<StartBraskResult> Sessions::start(Caller const& caller, StartBraskRequest const& request,
                                         Wait const& wait) {
    if (from_hex(request.proposed_session_token).value_or("").size() != owner_token_size)
        return Denial{bad_request, "the proposed session token is not 64 hexadecimal digits"};
    auto const held = TRY(changes_.lock(wait));
    auto const program = TRY(cores_.select(caller.user, request.runtime.core_path));
    TRY(check_runtime(caller, request.runtime));
    if (wait.ended()) return wait.failure();  // a later start of the same program may have succeeded already

    auto const set_starting = [&](bool starting) {
        std::lock_guard guard(mutex_);
        is_starting_ = starting;
    };
    set_starting(true);
    end_session(held);
    auto generation = open_session(held, caller, request, program, wait);
    set_starting(false);
    return StartBraskResult{{TRY(generation)},
                            request.macos_proxy ? proxy_is_not_ours() : ProxyApplyOutcome()};
}

Result<std::uint64_t> Sessions::open_session(ChangeLock::Held const&, Caller const& caller,
                                             StartBraskRequest const& request, ApprovedCore const& program,
                                             Wait const& wait) {
    auto lock = TRY(or_deny(service_code::core_execution_busy, acquire_core_execution_lock()));
    TRY(write_runtime(caller, request.runtime, CoreState::Stopped));

    // From the time, so that an earlier run of the service can't have given it either.
    auto const now = std::chrono::system_clock::now().time_since_epoch() / std::chrono::microseconds(1);
    last_generation_ = std::max<std::uint64_t>(last_generation_ + 1, now);
    auto owner = caller;
    owner.session = SessionCredential{last_generation_, request.proposed_session_token};
    std::unique_lock guard(mutex_);
    auto const rotation = rotation_;
    guard.unlock();
    auto session = std::make_shared<Session>(std::move(owner), request.runtime.core_path, program, rotation);
    session->core.set_fake_addresses(fake_addresses(request.runtime.yaml));
    TRY(session->core.start(std::move(lock), wait));
    if (wait.ended()) return wait.failure();
    print_error("started {} for user {}\n", program.name, caller.user.uid);
    guard.lock();
    session_ = std::move(session);
    return last_generation_;
}

void Sessions::end_session(ChangeLock::Held const&) {
    auto const session = current();
    if (!session) return;
    session->core.stop();
    std::lock_guard guard(mutex_);
    session_.reset();
}

Result<Sessions::ChangeLock::Held> Sessions::close() {
    auto held = TRY(changes_.lock(Wait()));
    end_session(held);
    return held;
}

Result<NoData> Sessions::stop(Caller const& caller, NoData const&, Wait const& wait) {
    auto const held = TRY(changes_.lock(wait));
    TRY(proven_by(caller, service_code::wrong_session_token));
    end_session(held);
    return NoData();
}

Result<StageRuntimeOutcome> Sessions::stage_runtime(Caller const& caller, StageRuntimeRequest const& runtime,
                                                    Wait const& wait) {
    using namespace stage_rejection;
    auto const held = TRY(changes_.lock(wait));
    auto const session = TRY(proven_by(caller));
    auto const program = TRY(cores_.select(caller.user, runtime.core_path));
    TRY(or_keep_core(check_runtime(caller, runtime)));

    auto const core = session->core.status().core_pid;
    if (!core) return restart_required(CoreNotRunning{});
    if (runtime.core_path != session->core_path || program != session->program)
        return restart_required(CorePathChanged{});
    TRY(or_keep_core(write_runtime(caller, runtime, CoreState::Running)));
    session->core.set_fake_addresses(fake_addresses(runtime.yaml));
    if (session->core.status().core_pid != core) return restart_required(CoreRestarted{});
    return StageRuntimeOutcome(stage_outcome::Staged{runtime_config_file(caller.user.uid)});
}

Result<ServiceStatusSnapshot> Sessions::status(Caller const& caller, NoData const&, Wait const&) {
    auto const session = owned_by(caller);
    if (!session && caller.session) return session.failure();
    if (!session) return ServiceStatusSnapshot{.service_state = ServiceState::Running};
    auto status = (*session)->core.status();
    status.is_active = status.desired_core_should_be_running = true;
    status.active_generation = status.desired_generation = (*session)->owner.session->generation;
    status.desired_updated_at = (*session)->opened_at;
    return status;
}

Result<std::vector<std::string>> Sessions::logs(Caller const& caller, NoData const&, Wait const&) {
    return TRY(owned_by(caller))->log.last_lines();
}

Result<std::string> Sessions::log_snapshot(Caller const& caller, NoData const&, Wait const&) {
    return to_hex(TRY(TRY(owned_by(caller))->log.snapshot()));
}

Result<RuntimeFileOutcome> Sessions::runtime_file(Caller const& caller, RuntimeFileRequest const& request,
                                                  Wait const&) {
    TRY(proven_by(caller, service_code::wrong_session_token));
    return read_runtime_file(caller.user, request);
}

Result<ProxyApplyOutcome> Sessions::system_proxy(Caller const& caller, SystemProxyRequest const&,
                                                 Wait const&) {
    TRY(proven_by(caller));
    return proxy_is_not_ours();
}

Result<NoData> Sessions::writer(Caller const& caller, ServiceWriterConfig const& limits, Wait const&) {
    LogRotation const rotation{std::min(limits.max_log_size / 1024, largest_log_kib),
                               std::min(limits.max_log_files, most_log_files)};
    // Without any session, the limits are kept for the next one.
    if (caller.session || current()) TRY(owned_by(caller))->log.set_rotation(rotation);
    std::lock_guard guard(mutex_);
    rotation_ = rotation;
    return NoData();
}

}  // namespace tolmo::service
