/*
 * Finds out whether addresses can be listened on by opening real sockets there. A configuration, a
 * scope with a port, or a typed address is first turned into a list of endpoints. One loop then
 * opens them in order and holds each socket until the list is through; the first endpoint that
 * isn't free decides the outcome. For a change of configuration, clashes within the candidate are
 * looked for first, and endpoints that the running core already covers are left out, since its own
 * sockets would look like a conflict.
 */
#include "core/listener_probe.h"

#include "base/ascii_lower.h"
#include "base/system_error.h"
#include "base/white_space.h"
#include "brask-tolmo-logging/log.h"
#include "config/brask.h"
#include "data/core_boolean.h"
#include "platform/child.h"

namespace tolmo {

using namespace probe_outcome;

namespace {

// One socket to try. The label only serves messages and the log, and views constant text, so
// endpoints can be copied and outlive the configuration they came from.
struct ListenerEndpoint {
    std::string_view label;
    SocketAddress address;
    ListenerTransport transport;
};
using Endpoints = std::vector<ListenerEndpoint>;

// A port setting of the core: its key in the configuration, its name in messages, and whether the
// port is wanted for UDP as well as TCP.
struct ListenerRow {
    std::string_view key;
    std::string_view label;
    bool has_udp;
};
// Stands apart from the array because probe_mixed_port needs this row without a configuration.
constexpr ListenerRow mixed{"mixed-port", "mixed", true};
constexpr std::array listeners = {mixed, ListenerRow{"socks-port", "socks", true},
                                  ListenerRow{"port", "http", false}};

constexpr std::string_view bad_port = "listener port must be between 1 and 65535";

// Names aren't resolved, except "localhost" in any case, which means IPv4 loopback alone. Brackets
// come off first, so "[::1]" is read as ::1.
std::optional<IpAddress> parse_host(std::string_view host) {
    return IpAddress::parse(ascii_lower(host) == "localhost" ? "127.0.0.1" : without_brackets(host));
}

void add_endpoints(Endpoints& endpoints, ListenerRow const& row, std::vector<IpAddress> const& scope,
                   std::uint16_t port) {
    for (auto const& ip : scope) {
        endpoints.push_back({row.label, {.ip = ip, .port = port}, ListenerTransport::Tcp});
        if (row.has_udp) endpoints.push_back({row.label, {.ip = ip, .port = port}, ListenerTransport::Udp});
    }
}

// A missing key means no such listener, but a key with an unusable value fails the whole
// collection.
Result<Endpoints> collect_listener_endpoints(Mapping const& config) {
    auto scope = TRY(derive_listener_scope(config));
    Endpoints endpoints;
    for (auto const& row : listeners) {
        auto const* value = config.find(row.key);
        if (!value) continue;
        // Zero stands for both an unreadable value and a literal 0, so one check refuses "70000"
        // and "0" alike.
        auto port = parse_port(*value).value_or(0);
        if (port == 0) return fail("{} must be an integer between 1 and 65535", row.key);
        add_endpoints(endpoints, row, scope, port);
    }
    // If the controller's port is taken, the core runs on without it and reports nothing. So it is tried here.
    if (auto const* controller = config["external-controller"].untagged().text())
        if (auto const address = SocketAddress::parse(controller->view()))
            endpoints.push_back({"controller", *address, ListenerTransport::Tcp});
    return endpoints;
}

// Those under "listeners", which the core opens before its ports. One with a list of ports is left out.
Endpoints collect_users_listeners(Mapping const& config) {
    // These are only compared with the candidate's own ports and never tried with a socket. So an
    // entry whose port or address can't be read is skipped instead of failing, and one without
    // "listen" counts as 0.0.0.0.
    Endpoints endpoints;
    auto const* all = config["listeners"].untagged().list();
    for (auto const& listener : all ? *all : List()) {
        auto const port = parse_port(listener.untagged()["port"].untagged());
        auto const* host = listener.untagged()["listen"].untagged().text();
        auto const ip = parse_host(host && !host->empty() ? host->view() : "0.0.0.0");
        if (port && ip) endpoints.push_back({"listener", {.ip = *ip, .port = *port}, ListenerTransport::Tcp});
    }
    return endpoints;
}

// Whether two listeners can't be open at once.
bool overlap(ListenerEndpoint const& a, ListenerEndpoint const& b) {
    auto const &ip = a.address.ip, &other = b.address.ip;
    return a.transport == b.transport && a.address.port == b.address.port && ip.family == other.family &&
           (ip == other || ip.is_unspecified() || other.is_unspecified());
}

// Trying

std::string described(ListenerEndpoint const& endpoint, std::string_view verb) {
    return fmt::format("{} {} {} over {}", endpoint.label, verb, endpoint.address.text(),
                       endpoint.transport == ListenerTransport::Tcp ? "TCP" : "UDP");
}

// Why an endpoint isn't free; nothing if it is after all.
std::optional<ListenerProbeOutcome> explain(ListenerEndpoint const& endpoint, int code, bool core_is_root,
                                            Wait const& wait) {
    // On a machine without IPv6, a core that is to listen everywhere does so on IPv4.
    if (code == EAFNOSUPPORT && endpoint.address.ip.is_unspecified()) return std::nullopt;
    auto error = fmt::format("{} (os error {})", SystemError{code}.message(), code);
    if (code == EADDRNOTAVAIL || code == EINVAL || code == ENOSYS || (code == EACCES && !core_is_root))
        return Invalid{fmt::format("{}: {}", described(endpoint, "cannot listen on"), error)};
    // EACCES gets past this point only if the core runs as root, since for others it has just been
    // reported as invalid.
    if (code != EADDRINUSE && code != EACCES)
        return Indeterminate{fmt::format("unable to verify {}: {}", described(endpoint, "on"), error)};

    bool const is_tcp = endpoint.transport == ListenerTransport::Tcp;
    if (code == EACCES && !is_tcp) return std::nullopt;  // only root could find out
    // An address can be in use merely because of old connections, so a refused connection is taken
    // as proof that nobody listens. One refusal can't speak for all addresses, though: an
    // unspecified address in use stays a conflict, and only EACCES lets it be tried this way.
    bool const may_be_free = is_tcp && (code == EACCES || !endpoint.address.ip.is_unspecified());
    if (may_be_free && refuses_connections(endpoint.address, Wait(wait, std::chrono::milliseconds(200)))) {
        log_info(LogCategory::Network,
                 "{} could not bind {} ({}), but nothing answers there; treating it as free", endpoint.label,
                 endpoint.address.text(), error);
        return std::nullopt;
    }
    // Left are UDP ports in use, unspecified addresses in use, and TCP ports where the connection
    // wasn't refused.
    log_warn(LogCategory::Network, "{}: {}", described(endpoint, "cannot claim"), error);
    return Conflict{endpoint.address.port, endpoint.transport};
}

// An empty list is available. Otherwise the order of the endpoints matters, as the first obstacle
// is returned and the rest isn't tried.
ListenerProbeOutcome probe_listener_endpoints(Endpoints const& endpoints, Wait const& wait,
                                              bool core_is_root = false) {
    // A child started meanwhile could inherit a probing socket and keep the port occupied.
    // Declared before the sockets, this is destroyed after them, so no start gets in between.
    auto const no_child_starts = hold_up_child_starts();  // the core is to open these ports next
    std::vector<Descriptor> held;  // to the end, so that two of our own can't have one port
    for (auto const& endpoint : endpoints) {
        auto listening = try_listen(endpoint.address, endpoint.transport);
        if (listening)
            held.push_back(listening.take());
        else if (auto outcome =
                     explain(endpoint, listening.failure().find<SystemError>()->code, core_is_root, wait))
            return *outcome;
    }
    return Available{};
}

}  // namespace

// A caller that uses TRY thus goes on only when the question is settled: an empty optional for a
// free port, the conflict for a taken one.
Result<std::optional<Conflict>> conflict_of(ListenerProbeOutcome const& outcome) {
    if (auto const* invalid = std::get_if<Invalid>(&outcome)) return fail("{}", invalid->message);
    if (auto const* unknown = std::get_if<Indeterminate>(&outcome)) return fail("{}", unknown->message);
    auto const* conflict = std::get_if<Conflict>(&outcome);
    return conflict ? std::optional(*conflict) : std::nullopt;
}

Result<std::vector<IpAddress>> derive_listener_scope(Mapping const& config) {
    auto const ipv4 = *IpAddress::parse("0.0.0.0"), ipv6 = *IpAddress::parse("::");
    // Without "allow-lan" the bind address isn't even read, so a malformed one does no harm here.
    if (!core_boolean(config["allow-lan"]).value_or(false)) return std::vector{*parse_host("localhost")};
    auto const* text = config["bind-address"].untagged().text();
    // A value that isn't text, such as the number 5, counts like "*": all addresses.
    auto address = trimmed(text ? text->view() : "*");
    if (address.empty() || address == "*")
        return core_boolean(config["ipv6"]).value_or(true) ? std::vector{ipv4, ipv6} : std::vector{ipv4};
    auto ip = parse_host(address);
    if (!ip)
        return fail("invalid IP address syntax").context(fmt::format("invalid bind-address {:?}", address));
    return std::vector{*ip};
}

// Knows nothing of a running core, so a port that the core itself holds is reported as a conflict.
ListenerProbeOutcome probe_mixed_port(std::vector<IpAddress> const& scope, std::uint16_t port,
                                      Wait const& wait) {
    Endpoints endpoints;
    add_endpoints(endpoints, mixed, scope, port);
    return probe_listener_endpoints(endpoints, wait);
}

ListenerProbeOutcome probe_listener_change(std::optional<Mapping> const& current, Mapping const& candidate,
                                           Wait const& wait, bool core_is_root) {
    // Without a running core this is an empty mapping, which yields no open endpoints, so
    // everything wanted is tried.
    auto running = current.value_or(Mapping());
    running.remove("ipv6");  // the core listens on both families even without
    // With an address that is none, the core has opened nothing, and the change may be the way out.
    auto const open = collect_listener_endpoints(running).value_or(Endpoints());
    auto wanted = collect_listener_endpoints(candidate);
    if (!wanted)
        return Invalid{
            fmt::format("candidate proxy listener configuration is invalid: {}", wanted.failure().full())};

    // Clashes within the candidate must be found before the running core's endpoints are taken
    // out. Otherwise a mixed port 7897 that is already open would hide a new entry under
    // "listeners" with the same port.
    auto taken = collect_users_listeners(candidate);
    for (auto const& endpoint : *wanted) {
        if (std::ranges::any_of(taken, [&](auto const& other) { return overlap(endpoint, other); }))
            return Conflict{endpoint.address.port, endpoint.transport};
        taken.push_back(endpoint);
    }
    // The core's own sockets would make these fail. If it runs with mixed port 7897 and the
    // candidate adds socks port 7898, only 7898 is tried.
    std::erase_if(*wanted, [&](auto const& endpoint) {
        return std::ranges::any_of(open, [&](auto const& other) { return overlap(endpoint, other); });
    });
    return probe_listener_endpoints(*wanted, wait, core_is_root);
}

ListenerProbeOutcome probe_listener_address(ListenerProbe const& request, Wait const& wait,
                                            bool core_is_root) {
    auto address = trimmed(request.address);
    // The last colon separates the port, as an IPv6 address has colons itself: "[::1]:7897" gives
    // "[::1]" and "7897".
    auto colon = address.rfind(':');
    if (colon == address.npos) return Invalid{"listener address must include a port"};
    auto host = without_brackets(address.substr(0, colon)), port_text = address.substr(colon + 1);
    auto port = parse_port(port_text);
    if (!port) return Invalid{fmt::format("invalid listener port {:?}", port_text)};
    // Zero is readable as a port, unlike "70000", so it needs a check of its own.
    if (port == 0) return Invalid{std::string(bad_port)};
    auto ip = parse_host(host);
    if (!ip) return Invalid{fmt::format("invalid listener host {:?}", host)};
    if (request.transports.empty()) return Invalid{"listener transport list cannot be empty"};

    Endpoints endpoints;
    // A transport named twice is tried once, since the second socket would collide with the first,
    // which is still held.
    for (auto transport : request.transports)
        if (std::ranges::count(endpoints, transport, &ListenerEndpoint::transport) == 0)
            endpoints.push_back({"listener", {.ip = *ip, .port = *port}, transport});
    return probe_listener_endpoints(endpoints, wait, core_is_root);
}

}  // namespace tolmo
