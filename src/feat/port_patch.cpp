#include "feat/port_patch.h"

#include "core/listener_probe.h"

namespace tolmo {

namespace {

constexpr std::pair<std::string_view, std::optional<std::uint16_t> ITolmo::*> shared_ports[] = {
    {"mixed-port", &ITolmo::tolmo_mixed_port},
    {"socks-port", &ITolmo::tolmo_socks_port},
    {"port", &ITolmo::tolmo_port},
};

// All ports on which the core is to listen by this patch of the base configuration.
std::vector<std::pair<std::string_view, std::uint16_t>> ports_in(Mapping const& patch) {
    std::vector<std::pair<std::string_view, std::uint16_t>> ports;
    for (auto const& [key, field] : shared_ports)
        if (auto const port = parse_port(patch[key]).value_or(0)) ports.emplace_back(key, port);
    constexpr std::string_view controller = "external-controller";
    if (patch.contains(controller))
        if (auto const address = SocketAddress::parse(BraskInfo::from_config(patch).server))
            ports.emplace_back(controller, address->port);
    return ports;
}

}  // namespace

Mapping base_config_ports(ITolmo const& patch) {
    Mapping ports;
    for (auto const& [key, field] : shared_ports)
        if (auto const port = patch.*field) ports.set(key, *port);
    return ports;
}

std::optional<ITolmo> settings_ports(Mapping const& patch) {
    std::optional<ITolmo> ports;
    for (auto const& [key, field] : shared_ports)
        if (auto const port = parse_port(patch[key])) (ports ? *ports : ports.emplace()).*field = port;
    return ports;
}

Result<> check_ports(Config const& config, Mapping const& patch, bool core_is_root, Wait const& wait) {
    for (auto const& [key, port] : ports_in(patch)) {
        auto const outcome = probe_listener_address(
            {fmt::format("127.0.0.1:{}", port), {ListenerTransport::Tcp}}, wait, core_is_root);
        if (auto const* invalid = std::get_if<probe_outcome::Invalid>(&outcome))
            return fail("{}: {}", key, invalid->message);
    }
    auto const* value = patch.find("mixed-port");
    if (!value) return {};
    auto const port = parse_port(*value).value_or(0);
    if (port == 0) return fail("mixed proxy port must be between 1 and 65535");
    if (port == config.get_effective_mixed_port()) return {};
    auto const scope = derive_listener_scope(config.core_config.data()->config);
    if (scope && std::holds_alternative<probe_outcome::Conflict>(probe_mixed_port(*scope, port, wait)))
        return fail("mixed proxy port {} is already in use", port);
    return {};
}

}  // namespace tolmo
