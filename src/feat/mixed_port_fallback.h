// Moves the core to another mixed port for this session, if another program has the usual one. No document of
// the user's changes.
//
//     bool moved = TRY(fallback.ensure_mixed_port_available(exclusive, wait));
//     …                                           // start the core
//     fallback.announce_mixed_port_fallback();
#pragma once

#include "core/manager/runtime_updater.h"
#include "core/notify/page_events.h"

namespace tolmo {

class ServiceMode;

class MixedPortFallback {
public:
    struct Needs {
        Config& config;
        RuntimeGenerator& generator;
        Validator& validator;
        RunState& run_state;
        ServiceMode& service;
        PageEvents& events;
    };
    explicit MixedPortFallback(Needs needs) : needs_(needs) {}

    // Returns whether the port was moved; the runtime configuration is then built, checked and written. A failure
    // is also kept, and told to the page.
    Result<bool> ensure_mixed_port_available(ExclusiveUpdate const& exclusive, Wait const& wait);
    // For a caller that is about to build the configuration and to make the core run with it. This leaves the
    // runtime layer alone, since the update learns from it that the running core has another port.
    void choose_free_mixed_port(ExclusiveUpdate const& exclusive, Wait const& wait);
    // Tells the page of the moves since the last call, if there were any.
    void announce_mixed_port_fallback();
    std::optional<std::string> last_mixed_port_fallback_failure() const;

private:
    struct PendingMixedPortFallback {
        std::uint16_t requested;  // of the first move
        std::uint16_t fallback;   // of the latest
    };

    // Nothing if the port is free, or our own core's.
    Result<std::optional<PendingMixedPortFallback>> find_fallback(Wait const& wait) const;
    Result<bool> move_if_taken(Wait const& wait);
    Result<> build_runtime_config(Wait const& wait);
    void add_pending(PendingMixedPortFallback const& move);

    Needs const needs_;
    mutable std::mutex mutex_;
    std::optional<PendingMixedPortFallback> pending_;
    std::optional<std::string> failure_;
};

}  // namespace tolmo
