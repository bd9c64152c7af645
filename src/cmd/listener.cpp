#include "core/listener.h"

#include "cmd/commands.h"
#include "feat/proxy_ports.h"

namespace tolmo {

namespace {

ListenerProbeOutcome probe_listener(Wait const& wait, ListenerProbe request) {
    return probe_listener_address(request, wait);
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
