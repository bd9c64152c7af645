/*
 * Offers a command that probes a listener's address and one that saves the proxy ports.
 */
#include "core/listener_probe.h"

#include "cmd/commands.h"
#include "core/runstate/run_state.h"
#include "feat/proxy_ports.h"

namespace tolmo {

namespace {

ListenerProbeOutcome probe_listener(RunState& run_state, Wait const& wait, ListenerProbe request) {
    // The mode is read anew for each probe, as it tells the probe whether the core is running
    // under the service at that moment.
    return probe_listener_address(request, wait, run_state.get_running_mode() == RunningMode::Service);
}

}  // namespace

std::span<Command const> listener_commands() {
    static constexpr Command rows[] = {
        command<probe_listener>("probe_listener", {"request"}).may_fail(),
        command<&ProxyPorts::save_proxy_ports>("save_proxy_ports", {"settings"}).or_proxy_code(),
    };
    return rows;
}

}  // namespace tolmo
