// Moves the core to another mixed port for this session, if another program has the usual one. No document of
// the user's changes.
//
//     port_fallback.choose_free_mixed_port(change, wait);     // before the configuration is built
//     …                                                       // the core runs with it
//     port_fallback.announce_mixed_port_fallback();
#pragma once

#include "config/config.h"
#include "core/notify/page_events.h"

namespace tolmo {

class RunState;
class ServiceMode;
class Sidecar;
namespace corelink {
class Mihomo;
}

class MixedPortFallback {
public:
    struct Needs {
        Config& config;
        RunState& run_state;
        ServiceMode& service;
        Sidecar const& sidecar;
        corelink::Mihomo const& core;
        PageEvents& events;
    };
    explicit MixedPortFallback(Needs needs) : needs_(needs) {}

    // Returns whether the port was moved. The page is told if no other one is free.
    bool choose_free_mixed_port(Change const&, Wait const& wait);
    // Tells the page of the moves since the last call, if there were any.
    void announce_mixed_port_fallback();

private:
    struct PendingMixedPortFallback {
        std::uint16_t requested;  // of the first move
        std::uint16_t fallback;   // of the latest
    };

    // Nothing if the port is free, or our own core's.
    Result<std::optional<PendingMixedPortFallback>> find_fallback(Wait const& wait) const;
    bool is_our_cores(std::uint16_t port, Wait const& wait) const;
    void add_pending(PendingMixedPortFallback const& move);

    Needs const needs_;
    std::mutex mutex_;
    std::optional<PendingMixedPortFallback> pending_;
};

}  // namespace tolmo
