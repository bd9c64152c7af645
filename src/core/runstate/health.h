// What is known about the companion service, and what follows from that.
//
//     run_state.set_service_health({ServiceHealthKind::Unavailable, "no answer"});
//     if (run_state.snapshot_run_state().tun_cannot_work()) …
#pragma once

#include "core/run_state_view.h"

namespace tolmo {

struct ServiceHealth {
    ServiceHealthKind kind = ServiceHealthKind::Unknown;
    std::string reason = {};     // only with Unavailable
    bool is_unanswered = false;  // known from its silence, not from an answer
    std::optional<Fault> fault = {};
    bool has_update = false;  // only with Ready: it works, but the program brings another one

    bool operator==(ServiceHealth const&) const = default;
    static ServiceHealth unavailable(Failure const& failure, bool is_unanswered = false) {
        return {ServiceHealthKind::Unavailable, failure.full(), is_unanswered, fault_of(failure)};
    }
};

struct ServiceClassification {
    enum Kind : std::uint8_t {
        Checking,
        Ready,
        NotInstalled,
        NeedsReinstall,
        InstallRequired,  // these four in the order of PendingAction
        UninstallRequired,
        ReinstallRequired,
        ForceReinstallRequired,
        SidecarAllowed,
        Unavailable,
    };
    Kind kind = Checking;
    std::string reason = {};  // only with Unavailable

    bool operator==(ServiceClassification const&) const = default;
};
constexpr auto words(ServiceClassification::Kind) { return words_as_named<ServiceClassification::Kind>(); }

// For debug_text: `Ready`, `Unavailable("no answer")`.
DebugForm debug_form(ServiceHealth const& health);
DebugForm debug_form(ServiceClassification const& classification);

// An action is never pending while the sidecar is allowed.
struct StoredService {
    ServiceHealth health;
    std::optional<PendingAction> pending;
    bool sidecar_allowed = false;  // the program has settled on the sidecar for this run

    bool operator==(StoredService const&) const = default;
    static constexpr auto fields = std::array{
        field<&StoredService::health>(),
        field<&StoredService::pending>(),
        field<&StoredService::sidecar_allowed>(),
    };
};

// Whether a core is up and answering. Two equal ready values mean that the same core is still there.
struct Readiness {
    std::uint64_t word = 0;  // bit 0 is the mark; the others count its changes

    bool is_ready() const { return word & 1; }
    bool operator==(Readiness const&) const = default;
};

enum class SystemProxyState : std::uint8_t {
    Off,        // the guard may yet put it back
    Active,     // the desktop points at the core
    TakenAway,  // it did, until that was changed elsewhere; the user or the program's next start changes it back
};

struct RunStateSnapshot : RunFacts, StoredService {
    SystemProxyState system_proxy = SystemProxyState::Off;
    Readiness readiness;

    RunStateView view() const;
    bool core_is_ready() const { return mode != RunningMode::NotRunning && readiness.is_ready(); }
    ServiceClassification classification() const;
    // It is settled that no core of this run may create a TUN device.
    bool tun_cannot_work() const;
};

}  // namespace tolmo
