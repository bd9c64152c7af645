// Changes the core's ports as a whole: the documents, the runtime configuration and the running core follow, or
// all stays as it was.
//
//     auto outcome = TRY(ports.save_proxy_ports(wait, settings));     // saved, or the port that is taken
#pragma once

#include "core/listener_probe.h"
#include "core/manager/changes.h"

namespace tolmo {

class PageEvents;

struct ToggleableProxyPort {
    bool enabled = false;
    std::uint16_t port = 0;
    static constexpr auto fields =
        std::array{field<&ToggleableProxyPort::enabled>(), field<&ToggleableProxyPort::port>()};
};

struct ProxyPortSettings {
    std::uint16_t mixed_port = 0;
    ToggleableProxyPort socks, http;
    ToggleableProxyPort redir, tproxy;  // for other systems: checked, but not stored

    static constexpr Rules rules{.keys_read = Spelling::camelCase, .keys_written = Spelling::camelCase};
    static constexpr auto fields = std::array{
        field<&ProxyPortSettings::mixed_port>(), field<&ProxyPortSettings::socks>(),
        field<&ProxyPortSettings::http>(),       field<&ProxyPortSettings::redir>(),
        field<&ProxyPortSettings::tproxy>(),
    };
};

namespace save_ports {
struct Saved {};
}  // namespace save_ports
struct SaveProxyPortsOutcome : std::variant<save_ports::Saved, probe_outcome::Conflict> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::camelCase, .tag = "status"};
};

class ProxyPorts {
public:
    struct Needs {
        Config& config;
        RunState& run_state;
        Changes& changes;
        RuntimeUpdater& updater;
        PageEvents& events;
    };
    explicit ProxyPorts(Needs needs) : needs_(needs) {}

    Result<SaveProxyPortsOutcome> save_proxy_ports(Wait const& wait, ProxyPortSettings const& ports);

private:
    Result<SaveProxyPortsOutcome> save_within(Change& change, ProxyPortSettings const& ports,
                                              Wait const& wait);
    Result<> prepare(Change const& change, Wait const& wait);
    void edit_drafts(ProxyPortSettings const& ports);

    Needs const needs_;
};

}  // namespace tolmo
