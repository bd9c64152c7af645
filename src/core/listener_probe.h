// Whether the ports of the core's listeners are free, tried with real sockets before the core is told to
// take them. Nothing here fails: what can't be found out is an outcome too.
//
//     auto const scope = TRY(derive_listener_scope(config));
//     if (auto const taken = TRY(conflict_of(probe_mixed_port(scope, 7897, wait)))) …
#pragma once

#include "base/wait.h"
#include "data/record.h"
#include "platform/listening.h"

namespace tolmo {

constexpr auto words(ListenerTransport) {
    using enum ListenerTransport;
    return std::array{word(Tcp, "tcp", "Tcp"), word(Udp, "udp", "Udp")};
}

namespace probe_outcome {

struct Available {};
// Another program has this port.
struct Conflict {
    std::uint16_t port;
    ListenerTransport transport;

    static constexpr auto fields = std::array{
        field<&Conflict::port>("port"),
        field<&Conflict::transport>("transport"),
    };
};
// No listener can be opened like this.
struct Invalid {
    std::string message;
    static constexpr auto fields = std::array{field<&Invalid::message>("message")};
};
// Nothing is known about the port.
struct Indeterminate {
    std::string message;
    static constexpr auto fields = std::array{field<&Indeterminate::message>("message")};
};

}  // namespace probe_outcome

struct ListenerProbeOutcome : std::variant<probe_outcome::Available, probe_outcome::Conflict,
                                           probe_outcome::Invalid, probe_outcome::Indeterminate> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::camelCase, .tag = "status"};
};

// None if the port is available; fails with the message of the two outcomes that say nothing about it.
Result<std::optional<probe_outcome::Conflict>> conflict_of(ListenerProbeOutcome const& outcome);

// Where a core with this configuration accepts connections.
Result<std::vector<IpAddress>> derive_listener_scope(Mapping const& config);

// The core's mixed listener on this port. Here and below, a port below 1024 is `Invalid` for an ordinary user, unless
// the core runs as root, under the service.
ListenerProbeOutcome probe_mixed_port(std::vector<IpAddress> const& scope, std::uint16_t port,
                                      Wait const& wait);

// Only what the candidate opens beyond the listeners of the core that runs now, if one does.
ListenerProbeOutcome probe_listener_change(std::optional<Mapping> const& current, Mapping const& candidate,
                                           Wait const& wait, bool core_is_root = false);

// An address as the user typed it: "127.0.0.1:7897", "localhost:7897", "[::1]:7897".
struct ListenerProbe {
    std::string address;
    std::vector<ListenerTransport> transports;

    static constexpr Rules rules{.keys_read = Spelling::camelCase, .keys_written = Spelling::camelCase};
    static constexpr auto fields = std::array{
        field<&ListenerProbe::address>("address"),
        field<&ListenerProbe::transports>("transports"),
    };
};
ListenerProbeOutcome probe_listener_address(ListenerProbe const& request, Wait const& wait,
                                            bool core_is_root = false);

}  // namespace tolmo
