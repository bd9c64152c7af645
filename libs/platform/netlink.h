// Requests to the kernel about its network: routes, rules and the firewall.
//
//     Netlink const kernel(NETLINK_ROUTE);
//     for (auto const& reply : TRY(kernel.ask(netlink_message(RTM_GETROUTE, NLM_F_DUMP, bytes_of(any_route))))) …
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/descriptor.h"
#include "base/failure.h"

namespace tolmo {

template <class Header>
std::string bytes_of(Header const& header) {
    return {reinterpret_cast<char const*>(&header), sizeof header};
}

// A message with its header and what follows it.
std::string netlink_message(std::uint16_t type, std::uint16_t flags, std::string_view content);
std::string netlink_attribute(std::uint16_t type, std::string_view value);

class Netlink {
public:
    explicit Netlink(int protocol);

    // Returns the content of all replies. A refusal is a SystemError.
    Result<std::vector<std::string>> ask(std::string_view request) const;

private:
    Descriptor socket_;
};

// A reply's fixed part, and one of its attributes.
template <class Header>
Header header_of(std::string_view reply) {
    Header header{};
    std::memcpy(&header, reply.data(), std::min(sizeof header, reply.size()));
    return header;
}
std::optional<std::string_view> attribute_in(std::string_view reply, std::size_t header_size,
                                             std::uint16_t type);
std::optional<std::uint32_t> number_in(std::string_view reply, std::size_t header_size, std::uint16_t type);

}  // namespace tolmo
