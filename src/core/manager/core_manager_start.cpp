/*
 * Brings up the proxy core under the lifecycle lock, either through the companion service or as a
 * sidecar process. start_core takes the lock and start_core_while_locked clears away a dead core,
 * then start_by_decision weighs the service's state, the TUN setting and admin rights, and runs
 * one of the two start paths. A failed service start can still end in a sidecar, provided the
 * handoff check allows it. The flag service_has_not_come_ carries a missed service over to later
 * calls, which shorten their waits by it and notice when the service turns up. Long steps go
 * through run_until_exit, so that quitting can cut them short.
 */
#include <unistd.h>

#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-service-ipc/execution.h"
#include "brask-tolmo-service-ipc/registration.h"
#include "core/manager/core_manager.h"
#include "core/manager/provider_watch.h"
#include "core/manager/sidecar.h"
#include "core/notify/pending_failures.h"
#include "core/notify/pending_notices.h"
#include "core/service/owner_watch.h"
#include "core/service/service_core.h"
#include "core/service/service_files.h"
#include "core/service/service_mode.h"
#include "core/validate/geo_data.h"
#include "corelink/mihomo.h"
#include "enhance/runtime_generator.h"
#include "platform/sockets.h"
#include "tracing-marlow/span.h"
#include "utils/dirs.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

constexpr auto category = LogCategory::Core;
constexpr auto answer_limit = 10s;  // for a service on a busy machine; one that doesn't run fails at once

bool tun_is_requested(Config const& config) {
    return value_of<&ITolmo::enable_tun_mode>(*config.settings.latest());
}

// A state that can't be queried counts as not ended, so the callers go on and ask the service
// itself.
bool service_has_ended() {
    auto const service = query_service_process();
    return service && service->state == ServiceProcess::State::Stopped;
}

// systemd starts a service that has failed again after two seconds, or never.
bool is_started_again(Wait const& wait) {
    // 25 tries 200 ms apart cover about five seconds, well over the two that systemd takes. A
    // service that isn't stopped gives true on the first try.
    return retry_until_done({.attempts = 25, .delay = 200ms}, wait, [] { return !service_has_ended(); });
}

// Empty if the failure holds no refusal, for instance because no answer came.
// start_by_service_or_fall_back relies on that to tell a refusal from silence.
std::optional<std::uint16_t> refusal_code(Failure const& failure) {
    auto const* refusal = failure.find<ServiceStartRefusal>();
    return refusal ? std::optional(refusal->code) : std::nullopt;
}

}  // namespace

bool is_unanswering(Failure const& failure) {
    return failure.find<CoreUnanswering>() || refusal_code(failure) == service_code::core_unanswering;
}

// For callers without the lifecycle lock. restart_core_inner holds it already and therefore calls
// start_core_while_locked directly.
Result<> CoreManager::start_core(Wait const& wait, std::string_view reason, OthersCore others) {
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    if (!core_is_ready()) log_info(category, "Starting the core: {}", reason);
    return start_core_while_locked(held, wait, others);
}

// Success doesn't mean that a core runs: it is also returned while the program exits and where the
// user must decide first. Callers that need a core must check core_is_ready() afterwards, as
// restart_core_inner does.
Result<> CoreManager::start_core_while_locked(LifecycleLock::Held const& held, Wait const& wait,
                                              OthersCore others) {
    Span span("start_core_inner");
    if (needs_.exiting) return {};
    if (core_is_ready()) {
        log_debug(category, "start_core called while a core is running; treated as no-op");
        return {};
    }
    auto const start = needs_.run_state.begin_start();
    // A core that has just ended by itself may not have been cleared away yet.
    TRY(stop_core_while_locked(held, wait));
    // Kept in a variable instead of passed on by TRY, because the clearing up below must also
    // happen after a failure.
    auto const started = start_by_decision(held, others, span, wait);
    if (core_is_ready()) {
        record_running_config();
        needs_.failures.clear_sidecar_failure();
    } else {
        needs_.sidecar.end_early_core(held);
        needs_.run_state.mark_core_not_running(held);
        // A core that was started but doesn't answer did get this configuration, so it is recorded
        // just as for a ready one.
        if (!started && is_unanswering(started.failure())) record_running_config();
    }
    // Whatever it was started for, the page says why there is no core.
    if (!started) needs_.run_state.record_start_failure(started.failure());
    return started;
}

Result<> CoreManager::start_by_decision(LifecycleLock::Held const& held, OthersCore others, Span& span,
                                        Wait const& wait) {
    if (others == OthersCore::Stays) TRY(check_no_other_owner_has_core(wait));
    auto const decision = resolve_service_availability(wait);
    // The names are picked by the enumerator's number, so their order must match that of
    // StartDecision.
    span.record("decision", std::array{"Service", "Sidecar", "Wait"}[std::to_underlying(decision)]);
    // The look at the service may have taken half a minute, and the user may have quit in that
    // time.
    if (needs_.exiting) return {};
    if (decision == StartDecision::Wait) return fall_back_if_service_is_faulty(held, wait);
    return decision == StartDecision::Sidecar ? start_sidecar(held, wait)
                                              : start_by_service_or_fall_back(held, wait);
}

Result<> CoreManager::check_no_other_owner_has_core(Wait const& wait) {
    if (!needs_.service.runs_core_of_another_owner(wait)) return {};
    return Failure(CoreOfAnotherOwner()).with(Fault{FaultKind::ServiceBusy});
}

bool CoreManager::core_is_ready() const { return needs_.run_state.snapshot_run_state().core_is_ready(); }

// Service or sidecar

CoreManager::StartDecision CoreManager::resolve_service_availability(Wait const& wait) {
    using enum ServiceClassification::Kind;
    auto& run_state = needs_.run_state;
    // A change that comes early in the program's start is ahead of its look at the service.
    if (run_state.snapshot_run_state().health.kind == ServiceHealthKind::Unknown)
        needs_.service.detect_service_health(wait);
    // This is read twice: if the first reading is missing or not Ready, the service gets time to
    // come up, and the second reading decides. If that is missing too, the decision is Wait.
    auto state = run_state.current_run_state(wait);
    if (!state || state->classification().kind != Ready) {
        wait_for_service_if_needed(wait);
        state = run_state.current_run_state(wait);
    }
    if (!state) return StartDecision::Wait;
    bool const needs_tun = tun_is_requested(needs_.config);
    switch (state->classification().kind) {
        case Ready:
            return StartDecision::Service;
        case SidecarAllowed:
            return StartDecision::Sidecar;
        case InstallRequired:  // for TUN mode alone
            return needs_tun ? StartDecision::Wait : StartDecision::Sidecar;
        // Without TUN mode, or with admin rights, a sidecar is enough. With TUN mode and no such
        // rights, the installation is marked as required and the start ends without a core.
        case NotInstalled:
            if (!needs_tun || state->is_admin) return StartDecision::Sidecar;
            (void)run_state.mark_install_required().ok();  // refused or not, the user must decide
            return StartDecision::Wait;
        default:
            return StartDecision::Wait;
    }
}

// Asks again only after a service that gave no answer, and not while the core runs in service
// mode.
bool CoreManager::service_is_back(Wait const& wait) {
    auto const state = needs_.run_state.snapshot_run_state();
    if (state.mode == RunningMode::Service || !state.health.is_unanswered) return false;
    auto const problem = query_windows_service_status();
    // If the query fails or the service is switched off, there is no restart to wait for, and the
    // service is asked straight away. In the other cases, one that stays stopped for the five
    // seconds gives false without being asked.
    bool const may_return = problem && (!*problem || !(*problem)->is_switched_off);
    return (!may_return || is_started_again(wait)) && needs_.service.is_back(Wait(wait, answer_limit));
}

void CoreManager::ask_refusing_service_again(Wait const& wait) {
    (void)needs_.service.is_back(Wait(wait, 2s));
}

// The flag alone isn't enough, since it can outlast the need: a sidecar may be running by now.
bool CoreManager::misses_service() const {
    return service_has_not_come_ && !core_is_ready() && !needs_.exiting;
}

// Sets the flag either way, so a service that answers within two seconds also clears an earlier
// miss.
void CoreManager::note_silent_service(Wait const& wait) {
    service_has_not_come_ = !needs_.client.get_service_version(Wait(wait, 2s));
}

bool CoreManager::missed_service_has_come(Wait const& wait) {
    // An installation starts the core itself.
    if (!misses_service() || service_has_ended() || needs_.run_state.snapshot_run_state().op_in_flight)
        return false;
    // The exchange clears the flag in the same step, so if two calls find the service ready at
    // once, just one of them reports it.
    return needs_.service.wait_service_ready({.attempts = 1}, Wait(wait, 2s)) &&
           service_has_not_come_.exchange(false);
}

// After a login the service may come up later than the program, or be slow to answer.
void CoreManager::wait_for_service_if_needed(Wait const& wait) {
    auto const state = needs_.run_state.snapshot_run_state();
    if (state.health.kind == ServiceHealthKind::NotInstalled || state.view().service_usable) return;
    // A core outside the service can have TUN only with admin rights, so without them a sidecar
    // will do only while TUN mode is off.
    bool const sidecar_will_do = state.is_admin || !tun_is_requested(needs_.config);
    auto const problem = query_windows_service_status();
    bool const is_absent = problem && *problem;
    // A stopped service is still worth the wait below if TUN mode depends on it, but not if it is
    // switched off.
    if (is_absent && (sidecar_will_do || (*problem)->is_switched_off)) return;
    if (sidecar_will_do && check_sidecar_handoff_allowed(wait)) {
        if (state.health.is_unanswered)  // it may have been busy
            (void)needs_.service.wait_service_ready({.attempts = 1}, Wait(wait, answer_limit));
        return;
    }

    // The first wait may take 30 seconds, which matches 150 tries 200 ms apart. Once the service
    // has been missed, later starts wait two seconds, as they hold the lifecycle lock meanwhile.
    // The time spent in is_started_again counts towards the same limit.
    auto const limit = service_has_not_come_ ? 2s : 30s;
    auto const wait_service_ready = [&](Wait const& until_exit) -> Result<> {
        Wait const wait(until_exit, limit);
        if (!is_started_again(wait)) return fail("the service has ended");
        return needs_.service.wait_service_ready({.attempts = 150, .delay = 200ms}, wait);
    };
    service_has_not_come_ = !run_until_exit(wait_service_ready, wait);
}

// Runs a step with a wait that end_start_wait can stop from another thread. The pointer is shared,
// so the wait stays valid for whichever side lets go of it last.
Result<> CoreManager::run_until_exit(std::function<Result<>(Wait const&)> const& step, Wait const& wait) {
    auto const until_exit = std::make_shared<Wait const>(wait);
    {
        std::lock_guard guard(mutex_);
        start_wait_ = until_exit;
    }
    // This check must come after start_wait_ is set. stop_core sees the exit flag first and then
    // stops the stored wait, so an exit is caught either here or by that stop. In the reverse
    // order, one could slip in between and the step would run its full time.
    return needs_.exiting ? Result<>(Stopped()) : step(*until_exit);
}

// Takes only mutex_, because the start it interrupts holds the lifecycle lock. stop_core calls it
// before asking for that lock.
void CoreManager::end_start_wait() {
    std::lock_guard guard(mutex_);
    if (start_wait_) start_wait_->stop();
}

// The core that starts now may lack those that come from now on, so they cost another restart.
Result<> CoreManager::use_latest_geo_data() {
    TRY(use_geo_data(TRY(needs_.generator.latest_config())));
    auto present = describe_geo_data_in_use();
    std::lock_guard guard(mutex_);
    geo_data_at_start_ = std::move(present);
    return {};
}

// The sidecar

Result<> CoreManager::start_sidecar(LifecycleLock::Held const& held, Wait const& wait) {
    // The geo data must be in place before the core starts, and the description stored with it
    // must be that of this start.
    TRY(use_latest_geo_data());
    auto const start = [&](Wait const& wait) { return needs_.sidecar.start_core_by_sidecar(held, wait); };
    TRY(run_until_exit(start, wait));
    needs_.providers.on_core_started();
    return {};
}

Result<> CoreManager::check_sidecar_handoff_allowed(Wait const& wait) {
    auto const allowed = needs_.client.check_sidecar_handoff_allowed(wait, needs_.sidecar.early_core());
    return allowed ? allowed : classify_core_already_running(allowed.failure());
}

// Succeeds without a core where the user must decide first.
Result<> CoreManager::fall_back_if_service_is_faulty(LifecycleLock::Held const& held, Wait const& wait) {
    // Goes on to a sidecar only if the service's health is Unavailable or VersionMismatch. While a
    // decision is pending or an operation is under way, it leaves things as they are.
    auto const state = needs_.run_state.snapshot_run_state();
    if (state.pending || state.op_in_flight || needs_.exiting) return {};
    auto health = state.health;
    if (health.kind == ServiceHealthKind::VersionMismatch)
        health = {ServiceHealthKind::Unavailable, "registered service is unavailable or incompatible"};
    else if (health.kind != ServiceHealthKind::Unavailable)
        return {};
    if (auto allowed = check_sidecar_handoff_allowed(wait); !allowed) {
        log_warn(category, "Service unavailable ({}); Sidecar fallback withheld: {}", health.reason,
                 allowed.failure().full());
        // While another user has the core, no decision about the service helps.
        auto const fault = fault_of(allowed.failure());
        return fault && fault->kind == FaultKind::ServiceBusy ? allowed : Result<>();
    }
    return start_sidecar_fallback(held, health, wait);
}

// The allowance for a sidecar is granted before the start and taken back if that fails, so a
// failed attempt leaves none behind. The notice to the user follows only once the core is up.
Result<> CoreManager::start_sidecar_fallback(LifecycleLock::Held const& held, ServiceHealth const& health,
                                             Wait const& wait) {
    auto const& reason = health.reason;
    if (needs_.exiting) return Failure(reason).context("application exited before Sidecar fallback");
    TRY(needs_.run_state.fall_back_to_sidecar(health));
    log_warn(category, "Starting Sidecar with Service unavailable: {}", reason);
    if (auto started = start_sidecar(held, wait); !started) {
        needs_.run_state.revoke_sidecar_allowance();
        // The service has come back meanwhile, and can start the core once it is ready.
        if (started.failure().find<ServiceStillRunning>()) service_has_not_come_ = true;
        return started.failure().context(fmt::format("Service failure before Sidecar startup: {}", reason));
    }
    needs_.notices.set_service_fallback_notice(reason, health.fault);
    return {};
}

// The service

Result<> CoreManager::start_by_service_or_fall_back(LifecycleLock::Held const& held, Wait const& wait) {
    auto started = start_by_service(held, wait);
    // One more try, and only if the service gave no refusal: with a code, it has answered, and
    // waiting for it to come back is pointless.
    if (!started && !refusal_code(started.failure()) && tun_is_requested(needs_.config) && !needs_.exiting) {
        // A service that has been killed is back after some seconds, and only its core can have TUN.
        wait_for_service_if_needed(wait);
        started = start_by_service(held, wait);
    }
    if (started) return {};
    auto const& failure = started.failure();
    if (needs_.exiting) return failure;
    auto const code = refusal_code(failure);
    if (code == service_code::core_execution_busy)
        if (auto const other = ensure_no_running_core(); !other)  // mostly a sidecar of another user
            return failure.context(classify_core_already_running(other.failure()).message());
    // These can pass: a program lets go of the lock, or the disk has room again. So a start is tried again every five seconds.
    if (code == service_code::core_execution_busy || code == service_code::other_failure)
        service_has_not_come_ = true;
    // Any refusal but core_not_approved ends here. That one and failures without a code go on to
    // the sidecar check.
    if (code && *code != service_code::core_not_approved) return failure;
    bool const is_unanswered = !code && !failure.find<ServiceRejected>();

    if (auto allowed = check_sidecar_handoff_allowed(wait); !allowed) {
        note_silent_service(wait);
        auto unsafe =
            failure.context(fmt::format("Sidecar fallback was not safe: {}", allowed.failure().full()));
        needs_.run_state.set_service_health(ServiceHealth::unavailable(unsafe, is_unanswered));
        return unsafe;
    }
    log_warn(category, "Service could not start the core; falling back to Sidecar: {}", failure.full());
    return start_sidecar_fallback(held, ServiceHealth::unavailable(failure, is_unanswered), wait)
        .context("Sidecar fallback failed after Service failure: {}", failure.full());
}

// The early sidecar core is ended first, then the runtime file is written and the client pointed
// at the socket of this user's service core. A failure in between ends the start before the
// service is asked.
Result<> CoreManager::start_by_service(LifecycleLock::Held const& held, Wait const& wait) {
    needs_.sidecar.end_early_core(held);
    auto const file = TRY(needs_.generator.write_runtime_file());
    needs_.core.update_socket_path(TRY(path_to_string(service_core_socket(getuid()))),
                                   {service_core_home(getuid()), TRY(core_home_dir())});
    return start_core_by_service_with_config(held, file, wait);
}

Result<> CoreManager::start_core_by_service_with_config(LifecycleLock::Held const& held,
                                                        std::filesystem::path const& file, Wait const& wait) {
    Span span("start_core_by_service_with_config");
    span.record("config_file", file.native());
    TRY(use_latest_geo_data());
    constexpr RetryPolicy policy{.attempts = 5, .delay = 300ms};
    auto const start = [&](Wait const& wait) {
        return retry(policy, wait, [&](Attempt& attempt) {
            auto started = needs_.service_core.ensure_service_and_start_core(held, file, wait);
            if (started) return started;
            log_warn(category, "service start attempt {}/{} failed: {}", attempt.index + 1, policy.attempts,
                     started.failure().full());
            auto const code = refusal_code(started.failure());
            // Trying again doesn't help with these, so the first one ends the loop. Others, such
            // as core_execution_busy, get up to five attempts 300 ms apart.
            constexpr std::array lasting{service_code::core_not_approved, service_code::invalid_core_path,
                                         service_code::app_data_not_owned, service_code::core_unanswering};
            attempt.give_up = needs_.exiting || std::ranges::count(lasting, code) > 0;
            return started;
        });
    };
    TRY(run_until_exit(start, wait));
    service_has_not_come_ = false;
    // start_core_while_locked judges the start by readiness, not by the result. Without this mark
    // it would treat the new core as missing and record it as not running.
    needs_.run_state.mark_ready(held);
    needs_.run_state.set_running_mode(held, RunningMode::Service);
    needs_.providers.on_core_started();
    needs_.service_files.request_provider_cache_sync(provider_sync_delay);
    return {};
}

}  // namespace tolmo
