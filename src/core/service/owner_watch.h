// Notices when the service's core is lost, and then takes the system proxy back.
//
//     watch.arm_owner_monitor(held);       // after a start: asks the service for its status every few seconds
//     watch.disarm_owner_monitor(held);    // before a stop
//
//     auto const seen = watch.observe();   // before any other request that can learn of a loss
//     if (reply.code == service_code::not_active_owner) watch.handle_loss(seen, {Displaced}, wait);
//
// Arming and disarming need the lifecycle lock, so that they never end a recovery halfway.
#pragma once

#include "brask-tolmo-service-ipc/records.h"
#include "brask-tolmo-task/watch_task.h"
#include "core/runstate/run_state.h"

namespace tolmo {

class OwnerSessions;
class OwnerStatusTracker;
class PageEvents;
class ProxyControl;
class ServiceClient;
namespace corelink {
class Mihomo;
}

enum class OwnerLossReason : std::uint8_t {
    Displaced,         // the service no longer knows our session
    SameOwnerFailure,  // the session is ours, but its core has stopped
    TransportFailure,  // neither the service nor the core answers
};
constexpr auto words(OwnerLossReason) { return words_as_named<OwnerLossReason>(); }

class OwnerWatch {
public:
    struct Needs {
        ServiceClient& client;
        OwnerSessions& sessions;
        RunState& run_state;
        ProxyControl& proxy;
        corelink::Mihomo& core;
        PageEvents& events;
        std::function<void()> refresh_tray;  // must not wait, and the next one neither
        // Called when the monitor or a request for the log has found that the service is gone, has forgotten our core, as
        // after its own restart, or has started the core anew.
        std::function<void()> on_core_lost;
    };
    explicit OwnerWatch(Needs needs);

    void arm_owner_monitor(LifecycleLock::Held const&);
    void disarm_owner_monitor(LifecycleLock::Held const&);
    // Arms the monitor again, or recovers if the core has ended, or if this was the third such stop and it doesn't answer
    // either.
    // Every stop restarts the monitor's count, so repeated attempts would otherwise hide a dead service.
    void handle_unanswered_stop(LifecycleLock::Held const&, Wait const& wait);

    // Which core a request was about.
    struct Observation {
        std::uint64_t generation;
        Readiness readiness;
    };
    Observation observe() const;

    struct Loss {
        OwnerLossReason reason;
        std::optional<ServiceStatusSnapshot> status = {};  // that showed a stopped core
    };
    // Recovers at once if the service has ended, or if it no longer knows our session. To be called when something hints
    // that the core is gone, and before an order that must not reach another owner's core. Takes at most a second.
    void check_service(Wait const& wait);
    // Takes the lifecycle lock and recovers, unless a start, a stop or another report came after `seen`.
    void handle_loss(Observation seen, Loss const& loss, Wait const& wait);

    // Turns the system proxy off, forgets the session and marks the core not running. Failures are logged.
    void recover_after_owner_loss_while_locked(LifecycleLock::Held const&, OwnerLossReason reason,
                                               Wait const& wait);

private:
    void monitor_service_session(std::uint64_t generation, Wait const& wait);
    bool is_current(std::uint64_t generation) const;
    std::optional<Loss> check_service_owner_status(std::uint64_t generation, OwnerStatusTracker& tracker,
                                                   Wait const& wait);
    Result<Response<ServiceStatusSnapshot>> ask_status(SessionCredential const* session, Wait const& wait);
    void clear_proxy_after_owner_loss(Wait const& wait);
    void record_service_core_stopped(ServiceStatusSnapshot const& status);

    Needs const needs_;
    int unanswered_stops_ = 0;  // in a row; under the lifecycle lock
    WatchTask<std::uint64_t> monitor_;
};

}  // namespace tolmo
