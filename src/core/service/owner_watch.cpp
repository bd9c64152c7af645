#include "core/service/owner_watch.h"

#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-service-ipc/client.h"
#include "brask-tolmo-service-ipc/execution.h"
#include "brask-tolmo-service-ipc/registration.h"
#include "brask-tolmo-task/retry.h"
#include "core/notify/page_events.h"
#include "core/owner_identity/credentials.h"
#include "core/proxy_control/proxy_control.h"
#include "core/service/owner_sessions.h"
#include "core/service/owner_status.h"
#include "corelink/mihomo.h"
#include "tracing-marlow/span.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;
using Held = LifecycleLock::Held;

constexpr auto category = LogCategory::Service;
constexpr auto status_interval = 5s;
constexpr auto retry_interval = 1s;  // after a sample without an answer

// Logs why, if the reply holds none.
ServiceStatusSnapshot const* usable_status(Result<Response<ServiceStatusSnapshot>> const& reply) {
    if (!reply)
        log_debug(category, "service owner status was unreadable: {}", reply.failure().full());
    else if (reply->code != 0)
        log_debug(category, "service owner status returned error {}: {}", reply->code, reply->message);
    else if (!reply->data)
        log_debug(category, "service owner status omitted data");
    else
        return &*reply->data;
    return nullptr;
}

// Whether a readable reply says that our session has ended.
bool is_displaced(Result<OwnerSession> const& session, Result<Response<ServiceStatusSnapshot>> const& reply) {
    if (!reply) return false;
    if (reply->code != 0 || !reply->data) return reply->code == service_code::not_active_owner;
    auto const& status = *reply->data;
    return !session || !status.is_active || status.active_generation != session->credential.generation;
}

// Beside a service that hangs no sidecar can start, so the page must not offer one.
Failure why_unavailable() {
    auto const lost = fail("service control IPC unavailable after sustained transport failure");
    if (confirm_service_stopped()) return lost.with(Fault{FaultKind::ServiceStopped});
    return fail("the service still runs").context(lost).with(Fault{FaultKind::ServiceSilent});
}

}  // namespace

OwnerWatch::OwnerWatch(Needs needs)
    : needs_(std::move(needs)),
      monitor_(
          "service-watch",
          [this](std::uint64_t generation, Wait const& wait) { monitor_service_session(generation, wait); },
          [](std::uint64_t generation) {
              log_error(category, "owner monitor panicked (generation {})", generation);
          }) {}

void OwnerWatch::arm_owner_monitor(Held const&) {
    unanswered_stops_ = 0;
    monitor_.set(needs_.sessions.advance());
}

void OwnerWatch::handle_unanswered_stop(Held const& held, Wait const& wait) {
    bool const core_has_ended = confirm_service_stopped().ok() || ensure_no_running_core().ok();
    if (core_has_ended || (++unanswered_stops_ >= OwnerStatusTracker::tolerated_samples &&
                           !needs_.core.get_version(wait) && !wait.ended()))
        return recover_after_owner_loss_while_locked(held, OwnerLossReason::TransportFailure, wait);
    monitor_.set(needs_.sessions.advance());
}

void OwnerWatch::disarm_owner_monitor(Held const&) {
    needs_.sessions.advance();
    monitor_.set(std::nullopt);
}

OwnerWatch::Observation OwnerWatch::observe() const {
    return {needs_.sessions.owner_generation(), needs_.run_state.readiness()};
}

void OwnerWatch::monitor_service_session(std::uint64_t generation, Wait const& wait) {
    log_debug(category, "owner monitor started (generation {})", generation);
    OwnerStatusTracker tracker;
    while (sleep_for(tracker.is_in_doubt() ? retry_interval : status_interval, wait) &&
           is_current(generation)) {
        Observation const seen{generation, needs_.run_state.readiness()};
        auto const loss = check_service_owner_status(generation, tracker, wait);
        if (loss && !wait.ended()) return handle_loss(seen, *loss, wait);
    }
}

bool OwnerWatch::is_current(std::uint64_t generation) const {
    return needs_.sessions.owner_generation() == generation &&
           needs_.run_state.get_running_mode() == RunningMode::Service;
}

Result<Response<ServiceStatusSnapshot>> OwnerWatch::ask_status(SessionCredential const* session,
                                                               Wait const& wait) {
    // A lost core must be noticed soon, so a sample doesn't wait for a slow service.
    return needs_.client.send(routes::status, TRY(build_service_credentials()), session, {}, Wait(wait, 2s));
}

std::optional<OwnerWatch::Loss> OwnerWatch::check_service_owner_status(std::uint64_t generation,
                                                                       OwnerStatusTracker& tracker,
                                                                       Wait const& wait) {
    using enum OwnerLossReason;
    auto const session = needs_.sessions.current_owner_session();
    auto const reply = ask_status(session ? &session->credential : nullptr, wait);
    if (wait.ended()) return std::nullopt;
    if (is_displaced(session, reply)) return Loss{Displaced};

    if (auto const* status = usable_status(reply)) {
        if (tracker.has_core_failed(*status)) return Loss{SameOwnerFailure, *status};
        if (tracker.has_restarted_core_lasted(*status)) {
            // The restarted core has the configuration that was staged last, and perhaps no port or TUN device.
            needs_.core.count_configuration_order();
            needs_.on_core_lost();
        }
    } else if (tracker.count_failed_sample()) {
        log_warn(
            category,
            "service owner status unavailable for {} samples (generation {}); preserving local proxy state "
            "while the core endpoint still answers",
            OwnerStatusTracker::tolerated_samples, generation);
        if (!needs_.core.get_version(wait)) return Loss{TransportFailure};
    }
    return std::nullopt;
}

void OwnerWatch::check_service(Wait const& wait) {
    if (needs_.run_state.get_running_mode() != RunningMode::Service) return;
    auto const seen = observe();
    if (confirm_service_stopped()) return handle_loss(seen, {OwnerLossReason::TransportFailure}, wait);
    auto const session = needs_.sessions.current_owner_session();
    if (session && is_displaced(session, ask_status(&session->credential, Wait(wait, 1s))))
        handle_loss(seen, {OwnerLossReason::Displaced}, wait);
}

void OwnerWatch::handle_loss(Observation seen, Loss const& loss, Wait const& wait) {
    auto& run_state = needs_.run_state;
    if (run_state.get_running_mode() != RunningMode::Service || !needs_.sessions.claim(seen.generation))
        return;
    // At once, so that the lock's present holder doesn't point the proxy at this core.
    run_state.end_ready(seen.readiness);

    auto const held = run_state.lifecycle_lock.lock(wait);
    if (!held || !is_current(seen.generation + 1)) return;
    // A core that the service itself has given up would only end again, unless it has refused its configuration: then files
    // have changed that this names, such as geo data, and a new core gets those with which it was checked.
    bool const has_crashed = loss.status && loss.status->last_core_exit_reason != "exit code 1";
    // First, so that the user isn't told of an end that is mended within seconds. What follows an installation or removal is
    // up to that.
    if (!has_crashed && !run_state.snapshot_run_state().op_in_flight) needs_.on_core_lost();
    recover_after_owner_loss_while_locked(*held, loss.reason, wait);
    if (has_crashed) record_service_core_stopped(*loss.status);
}

void OwnerWatch::recover_after_owner_loss_while_locked(Held const& held, OwnerLossReason reason,
                                                       Wait const& wait) {
    Span span("recover_after_owner_loss_while_locked");
    span.record("reason", name_of(reason));
    log_warn(category, "service owner recovery ({}); clearing local proxy and PAC state", name_of(reason));
    if (reason == OwnerLossReason::TransportFailure) {
        auto const ticket = needs_.run_state.claim_probe_generation();
        auto const health = needs_.run_state.snapshot_run_state().health.kind;
        if (health != ServiceHealthKind::NotInstalled)  // the user has just removed it
            needs_.run_state.set_service_health_if_current(
                ServiceHealth::unavailable(why_unavailable(), /*is_unanswered=*/true), ticket);
    }
    clear_proxy_after_owner_loss(wait);
    needs_.sessions.clear_owner_session();
    needs_.run_state.mark_core_not_running(held);
    needs_.refresh_tray();
}

void OwnerWatch::clear_proxy_after_owner_loss(Wait const& wait) {
    constexpr RetryPolicy policy{.attempts = 3, .delay = 100ms};
    auto const cleared = retry(policy, wait, [&](Attempt& attempt) {
        auto once = needs_.proxy.clear_with_retry(wait);
        if (!once)
            log_warn(category, "proxy clear attempt {}/{} after owner loss failed: {}", attempt.index + 1,
                     policy.attempts, once.failure().full());
        return once;
    });
    if (cleared) return;
    sleep_for(policy.delay, wait);
    log_error(category, "failed to clear local proxy after owner loss: {}", cleared.failure().full());
}

void OwnerWatch::record_service_core_stopped(ServiceStatusSnapshot const& status) {
    auto detail = fmt::format("service state {}, {} restarts, last exit: {}", name_of(status.service_state),
                              status.restart_count, status.last_core_exit_reason.value_or("none reported"));
    log_error(category, "service core stopped: {}", detail);
    needs_.run_state.record_core_failure(core_failure::ServiceCoreStopped{std::move(detail)});
    needs_.events.post_notice(NoticeStatus::CoreStartError, "");
}

}  // namespace tolmo
