#include "corelink/tun_state.h"

#include <algorithm>

#include "platform/network.h"

namespace tolmo::corelink {

namespace {

// An address that no network uses, and for settings that leave such ones out, one of the Internet's root servers.
constexpr std::array probes{"192.0.2.1/32", "198.41.0.4/32", "2001:db8::1/128", "2001:503:ba3e::2:30/128"};

// With these, it depends on more than the destination what gets to the device.
constexpr std::array partial{
    "include-interface", "include-uid",       "include-uid-range",        "exclude-uid",
    "exclude-uid-range", "route-address-set", "route-exclude-address-set"};

bool has_items(Value const& value) { return value.list() && !value.list()->empty(); }

std::vector<IpPrefix> prefixes(Value const& tun, int family, std::string_view key) {
    std::vector<IpPrefix> found;
    auto const own_key = fmt::format("{}-{}", family == AF_INET ? "inet4" : "inet6", key);
    for (std::string_view const name : {key, std::string_view(own_key)})
        if (auto const* list = tun[name].list())
            for (auto const& item : *list)
                if (auto const prefix = IpPrefix::parse(item.text() ? item.text()->view() : "");
                    prefix && prefix->ip.family == family)
                    found.push_back(*prefix);
    return found;
}

// Nothing if the settings leave all of them out.
std::optional<IpAddress> choose_probe(Value const& tun, int family) {
    auto const included = prefixes(tun, family, "route-address");
    auto const excluded = prefixes(tun, family, "route-exclude-address");
    for (auto const* text : probes) {
        auto const probe = *IpPrefix::parse(text);
        auto const holds_it = [&](IpPrefix const& prefix) { return prefix.holds(probe); };
        if (probe.ip.family == family && (included.empty() || std::ranges::any_of(included, holds_it)) &&
            std::ranges::none_of(excluded, holds_it))
            return probe.ip;
    }
    return std::nullopt;
}

TunState find_traffic(Value const& tun, int family, std::string_view device) {
    auto const probe = choose_probe(tun, family);
    auto const route = probe ? find_route(*probe) : Route{std::string(device)};
    if (!route || route->device == device) return TunState::Working;  // or the kernel doesn't tell
    return route->bypasses(device) ? TunState::Bypassed : TunState::Missing;
}

}  // namespace

TunState tun_state(Value const& tun) {
    using enum TunState;
    if (tun["enable"] != Value(true)) return tun["dns-hijack"].is_null() ? Starting : Missing;
    auto const* device = tun["device"].text();
    if (!device || device->empty()) return Working;
    if (!is_network_interface_up(device->str())) return Missing;
    // Without "auto-route", the routes are the user's own affair.
    if (tun["auto-route"] != Value(true) ||
        std::ranges::any_of(partial, [&](std::string_view key) { return has_items(tun[key]); }))
        return Working;
    auto state = Working;
    if (has_items(tun["inet4-address"])) state = find_traffic(tun, AF_INET, device->view());
    if (has_items(tun["inet6-address"])) state = std::min(state, find_traffic(tun, AF_INET6, device->view()));
    return state;
}

}  // namespace tolmo::corelink
