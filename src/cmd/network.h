// The desktop's proxy setting and the machine's network interfaces, as the page gets them.
#pragma once

#include "data/record.h"

namespace tolmo {

// The fixed proxy; AutoProxy has the PAC half of the same setting. Each has its own enable, so
// both can be sent whichever is in use.
struct SystemProxy {
    bool enable;
    std::string server;  // "host:port"
    std::string bypass;
    static constexpr auto fields = std::array{field<&SystemProxy::enable>(), field<&SystemProxy::server>(),
                                              field<&SystemProxy::bypass>()};
};
struct AutoProxy {
    bool enable;
    std::string url;
    static constexpr auto fields = std::array{field<&AutoProxy::enable>(), field<&AutoProxy::url>()};
};

namespace ipc {
struct IpAddress {
    std::string ip;
    static constexpr auto fields = std::array{field<&IpAddress::ip>("ip")};
};
}  // namespace ipc
// Has the same content as V6. They are separate types so that the variant can tell an IPv4 address
// from an IPv6 one.
struct V4 {
    ipc::IpAddress address;
    static constexpr auto fields = std::array{field<&V4::address>().unnamed()};
};
struct V6 {
    ipc::IpAddress address;
    static constexpr auto fields = std::array{field<&V6::address>().unnamed()};
};
// A type of its own and not an alias, with the variant's constructors taken over, so a V4 or V6
// converts to it directly, as the push_back calls in get_network_interfaces_info need.
struct InterfaceAddress : std::variant<V4, V6> {
    using variant::variant;
};

struct NetworkInterfaceView {
    std::string name;
    std::vector<InterfaceAddress> addr;
    // Has no value for an interface without a known hardware address.
    std::optional<std::string> mac_addr;

    static constexpr auto fields = std::array{
        field<&NetworkInterfaceView::name>("name"),
        field<&NetworkInterfaceView::addr>("addr"),
        field<&NetworkInterfaceView::mac_addr>("mac_addr"),
    };
};

}  // namespace tolmo
