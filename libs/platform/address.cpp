#include "platform/address.h"

#include <arpa/inet.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <vector>

#include <fmt/format.h>

#include "base/ascii_lower.h"
#include "base/number.h"
#include "base/white_space.h"

namespace tolmo {

namespace {

template <class T>
bool read_number(std::string_view text, T& number) {
    auto const* end = text.data() + text.size();
    auto [stopped, error] = std::from_chars(text.data(), end, number);
    return error == std::errc() && stopped == end;
}

// 127.0.0.1 and its short forms: 127.1 is the same address.
bool is_ipv4_loopback(std::string_view host) {
    std::vector<std::uint32_t> parts;
    for (std::size_t start = 0; start <= host.size();) {
        auto dot = std::min(host.find('.', start), host.size());
        auto part = parse_decimal<std::uint32_t>(host.substr(start, dot - start));
        if (!part) return false;
        parts.push_back(*part);
        start = dot + 1;
    }
    if (parts.size() < 2 || parts.size() > 4 || parts[0] != 127) return false;
    // The last part fills all bytes that the others leave.
    auto last = parts.back();
    parts.pop_back();
    return last < 1ULL << 8 * (4 - parts.size()) &&
           std::ranges::all_of(parts, [](auto part) { return part <= 255; });
}

}  // namespace

std::optional<IpAddress> IpAddress::parse(std::string_view text) {
    std::string copy(text);
    if (copy.size() != std::strlen(copy.c_str())) return std::nullopt;
    for (int family : {AF_INET, AF_INET6}) {
        IpAddress address{.family = family};
        if (inet_pton(family, copy.c_str(), &address.bytes) == 1) return address;
    }
    return std::nullopt;
}

std::string IpAddress::text() const {
    std::array<char, INET6_ADDRSTRLEN> text{};
    return inet_ntop(family, &bytes, text.data(), text.size());
}

std::optional<IpPrefix> IpPrefix::parse(std::string_view text) {
    auto const slash = text.find('/');
    if (slash == text.npos) return std::nullopt;
    auto const ip = IpAddress::parse(text.substr(0, slash));
    auto const length = parse_decimal<unsigned>(text.substr(slash + 1));
    if (!ip || !length || *length > (ip->family == AF_INET ? 32 : 128)) return std::nullopt;
    return IpPrefix{*ip, *length};
}

std::string IpPrefix::text() const { return fmt::format("{}/{}", ip.text(), length); }

bool IpPrefix::holds(IpPrefix const& inner) const {
    if (ip.family != inner.ip.family || length > inner.length) return false;
    for (unsigned i = 0; i < length; ++i)
        if (bit(i) != inner.bit(i)) return false;
    return true;
}

bool may_be_local_network(IpPrefix const& range) {
    static constexpr char const* networks[] = {"10.0.0.0/8",    "100.64.0.0/10",  "169.254.0.0/16",
                                               "172.16.0.0/12", "192.168.0.0/16", "fe80::/10"};
    return std::ranges::any_of(networks,
                               [&](auto const* text) { return IpPrefix::parse(text)->overlaps(range); });
}

bool is_local_address(IpAddress const& address) {
    IpPrefix const alone{address, address.family == AF_INET ? 32U : 128U};
    return may_be_local_network(alone) || IpPrefix::parse("127.0.0.0/8")->holds(alone) ||
           IpPrefix::parse("::1/128")->holds(alone) || IpPrefix::parse("fc00::/7")->holds(alone);
}

bool is_loopback(std::string_view host) {
    host = without_brackets(trimmed(host));
    auto const address = IpAddress::parse(host);
    return ascii_lower(host) == "localhost" || is_ipv4_loopback(host) ||
           (address && address->text() == "::1");
}

bool has_local_ending(std::string_view name) {
    constexpr std::string_view endings[] = {".home.arpa", ".internal", ".lan", ".local"};
    return std::ranges::any_of(endings, [&](auto ending) { return name.ends_with(ending); });
}

std::optional<SocketAddress> SocketAddress::parse(std::string_view text) {
    auto colon = text.rfind(':');
    if (colon == std::string_view::npos) return std::nullopt;
    auto host = text.substr(0, colon);
    bool in_brackets = host.starts_with('[') && host.ends_with(']');
    if (in_brackets) host = host.substr(1, host.size() - 2);

    SocketAddress address;
    if (!read_number(text.substr(colon + 1), address.port)) return std::nullopt;
    if (auto percent = host.find('%'); percent != std::string_view::npos) {
        if (!read_number(host.substr(percent + 1), address.scope)) return std::nullopt;
        host = host.substr(0, percent);
    }
    auto ip = IpAddress::parse(host);
    bool is_v6 = ip && ip->family == AF_INET6;
    if (!ip || in_brackets != is_v6 || (address.scope && !is_v6)) return std::nullopt;
    address.ip = *ip;
    return address;
}

std::string SocketAddress::text() const {
    if (ip.family == AF_INET) return fmt::format("{}:{}", ip.text(), port);
    auto interface = scope ? fmt::format("%{}", scope) : "";
    return fmt::format("[{}{}]:{}", ip.text(), interface, port);
}

}  // namespace tolmo
