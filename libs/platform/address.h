// IP and socket addresses, parsed from text and printed. Host names aren't resolved.
#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

namespace tolmo {

struct IpAddress {
    int family = AF_INET;  // or AF_INET6
    in6_addr bytes{};      // version 4 needs only the first four

    // "127.0.0.1" or "::1"
    static std::optional<IpAddress> parse(std::string_view text);
    std::string text() const;
    // As the kernel takes it.
    std::string_view octets() const {
        return {reinterpret_cast<char const*>(&bytes),
                family == AF_INET ? sizeof(in_addr) : sizeof(in6_addr)};
    }

    bool is_unspecified() const { return *this == IpAddress{.family = family}; }
    bool operator==(IpAddress const& other) const {
        return family == other.family && std::memcmp(&bytes, &other.bytes, sizeof bytes) == 0;
    }
};

// All addresses that begin like this one, such as "10.0.0.0/8".
struct IpPrefix {
    IpAddress ip;
    unsigned length = 0;

    static std::optional<IpPrefix> parse(std::string_view text);
    std::string text() const;

    bool bit(unsigned number) const { return ip.bytes.s6_addr[number / 8] >> (7 - number % 8) & 1; }
    bool holds(IpPrefix const& inner) const;
    bool overlaps(IpPrefix const& other) const { return holds(other) || other.holds(*this); }
};

// Whether home and company networks, or the local link, have addresses of this range.
bool may_be_local_network(IpPrefix const& range);
// Whether home and company networks have this address, or this machine alone.
bool is_local_address(IpAddress const& address);
// Whether this name or address stands for this machine: "localhost", "[::1]", "127.1".
bool is_loopback(std::string_view host);
// Whether a name in lowercase ends like those within home and company networks, such as "nas.lan". No public site has one.
bool has_local_ending(std::string_view name);

// "[::1]" becomes "::1"; any other host stays.
inline std::string_view without_brackets(std::string_view host) {
    return host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host;
}

struct SocketAddress {
    IpAddress ip;
    std::uint16_t port = 0;
    std::uint32_t scope = 0;  // the network interface of a link-local address

    // "127.0.0.1:9097", "[::1]:9097" or "[fe80::1%2]:9097"
    static std::optional<SocketAddress> parse(std::string_view text);
    std::string text() const;
};

}  // namespace tolmo
