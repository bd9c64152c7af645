#include "platform/network.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <span>

#include <arpa/inet.h>
#include <fmt/ranges.h>
#include <ifaddrs.h>
#include <linux/filter.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <netinet/in.h>
#include <netpacket/packet.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include "base/files.h"
#include "base/folder.h"
#include "base/system_error.h"
#include "platform/netlink.h"

namespace tolmo {

namespace {

std::optional<NetworkInterface::Address> ip_address(sockaddr const& address) {
    char text[INET6_ADDRSTRLEN];
    if (address.sa_family == AF_INET) {
        auto const& v4 = reinterpret_cast<sockaddr_in const&>(address);
        return NetworkInterface::Address{false, inet_ntop(AF_INET, &v4.sin_addr, text, sizeof text)};
    }
    if (address.sa_family == AF_INET6) {
        auto const& v6 = reinterpret_cast<sockaddr_in6 const&>(address);
        return NetworkInterface::Address{true, inet_ntop(AF_INET6, &v6.sin6_addr, text, sizeof text)};
    }
    return std::nullopt;
}

std::set<std::string> addresses_if(std::function<bool(ifaddrs const&)> const& counts) {
    std::set<std::string> addresses;
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) return addresses;
    std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> const owner(list, freeifaddrs);
    for (auto const* entry = list; entry; entry = entry->ifa_next)
        if (auto const address = entry->ifa_addr ? ip_address(*entry->ifa_addr) : std::nullopt;
            address && counts(*entry))
            addresses.insert(address->text);
    return addresses;
}

std::string hardware_address(sockaddr_ll const& device) {
    return fmt::format("{:02x}", fmt::join(std::span(device.sll_addr, device.sll_halen), ":"));
}

}  // namespace

Result<std::vector<NetworkInterface>> connected_interfaces() {
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) return SystemError();
    std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> const owner(list, freeifaddrs);

    // Every device has one entry of its own, before the entries of its addresses.
    std::vector<NetworkInterface> found;
    for (auto const* entry = list; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr) continue;
        std::string_view name = entry->ifa_name;
        name = name.substr(0, name.find(':'));  // an address can have a label, "eth0:1"
        auto known = std::ranges::find(found, name, &NetworkInterface::name);
        if (known != found.end()) {
            if (auto address = ip_address(*entry->ifa_addr)) known->addresses.push_back(*address);
            continue;
        }
        if (entry->ifa_addr->sa_family != AF_PACKET) continue;
        auto const& device = reinterpret_cast<sockaddr_ll const&>(*entry->ifa_addr);
        bool is_connected = (entry->ifa_flags & IFF_RUNNING) && !(entry->ifa_flags & IFF_LOOPBACK);
        if (is_connected && device.sll_halen > 0)
            found.push_back({std::string(name), {}, hardware_address(device)});
    }
    return found;
}

std::set<std::string> addresses_of_interface(std::string const& name) {
    return addresses_if([&](ifaddrs const& entry) { return entry.ifa_name == name; });
}

std::set<std::string> own_addresses() {
    return addresses_if([](ifaddrs const& entry) { return (entry.ifa_flags & IFF_UP) != 0; });
}

bool kernel_has_ipv6() { return access("/proc/sys/net/ipv6", F_OK) == 0; }

bool new_interfaces_can_have_ipv6() {
    return read_bytes("/proc/sys/net/ipv6/conf/default/disable_ipv6").value_or("").starts_with('0');
}

bool is_network_interface_up(std::string const& name) {
    ifreq request{};
    name.copy(request.ifr_name, IFNAMSIZ - 1);
    Descriptor const any(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    return ioctl(any.get(), SIOCGIFFLAGS, &request) == 0 && (request.ifr_flags & IFF_UP);
}

Result<Route> find_route(IpAddress const& address) {
    rtmsg request{};
    request.rtm_family = address.family;
    request.rtm_dst_len = address.octets().size() * 8;
    request.rtm_flags = RTM_F_LOOKUP_TABLE | RTM_F_FIB_MATCH;  // asks for the route's own table and prefix
    auto const to = netlink_attribute(RTA_DST, address.octets());
    auto const replies =
        Netlink(NETLINK_ROUTE).ask(netlink_message(RTM_GETROUTE, NLM_F_ACK, bytes_of(request) + to));
    if (!replies &&
        (is_system_error(replies.failure(), ENETUNREACH) || is_system_error(replies.failure(), EHOSTUNREACH)))
        return Route();
    auto const reply = TRY(replies).front();
    auto const found = header_of<rtmsg>(reply);
    auto const table = number_in(reply, sizeof found, RTA_TABLE).value_or(found.rtm_table);
    std::array<char, IF_NAMESIZE> name{};
    if_indextoname(number_in(reply, sizeof found, RTA_OIF).value_or(0), name.data());
    return Route{name.data(),
                 found.rtm_dst_len == 0 && (table == RT_TABLE_MAIN || table == RT_TABLE_DEFAULT)};
}

bool others_have_traffic_of(std::string_view tun_device, int family) {
    // Addresses that no network uses.
    auto const route = find_route(*IpAddress::parse(family == AF_INET ? "192.0.2.1" : "2001:db8::1"));
    return route && route->bypasses(tun_device);
}

bool can_be_tun_device(std::string const& name) {
    // The kernel refuses the first ones, and takes "%" for a place to fill in.
    if (name.empty() || name.size() >= IFNAMSIZ || name == "." || name == ".." ||
        name.find_first_of("/:% \t\n\v\f\r\xa0") != name.npos)
        return false;
    ifreq request{};
    name.copy(request.ifr_name, IFNAMSIZ - 1);
    Descriptor const any(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    bool const exists = ioctl(any.get(), SIOCGIFHWADDR, &request) == 0;
    return !exists || request.ifr_hwaddr.sa_family == ARPHRD_NONE;
}

std::set<std::string> tun_devices_of(pid_t process) {
    std::set<std::string> names;
    for (auto const& file : list_folder(fmt::format("/proc/{}/fdinfo", process)).value_or({})) {
        auto const text = read_bytes(file).value_or("");
        constexpr std::string_view key = "\niff:\t";
        if (auto const at = text.find(key); at != text.npos)
            names.insert(text.substr(at + key.size(), text.find('\n', at + 1) - at - key.size()));
    }
    return names;
}

Result<NetworkChanges> NetworkChanges::follow() {
    // Drops the messages about routes with a longer prefix.
    constexpr std::uint32_t longest_prefix = 3;  // "2000::/3" is all of the Internet
    constexpr auto prefix = sizeof(nlmsghdr) + offsetof(rtmsg, rtm_dst_len);
    std::array<sock_filter, 7> code{{
        BPF_STMT(BPF_LD | BPF_H | BPF_ABS, offsetof(nlmsghdr, nlmsg_type)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, htons(RTM_NEWROUTE), 1, 0),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, htons(RTM_DELROUTE), 0, 2),
        BPF_STMT(BPF_LD | BPF_B | BPF_ABS, prefix),
        BPF_JUMP(BPF_JMP | BPF_JGT | BPF_K, longest_prefix, 1, 0),
        BPF_STMT(BPF_RET | BPF_K, UINT32_MAX),
        BPF_STMT(BPF_RET | BPF_K, 0),
    }};
    sock_fprog const filter{code.size(), code.data()};
    Descriptor socket(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE));
    constexpr auto bit = [](rtnetlink_groups group) { return 1U << (group - 1); };
    sockaddr_nl const groups{.nl_family = AF_NETLINK,
                             .nl_pad = 0,
                             .nl_pid = 0,
                             .nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR |
                                          RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_ROUTE | bit(RTNLGRP_IPV4_RULE) |
                                          bit(RTNLGRP_IPV6_RULE)};
    if (!socket || setsockopt(socket.get(), SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter) != 0 ||
        bind(socket.get(), reinterpret_cast<sockaddr const*>(&groups), sizeof groups) != 0)
        return SystemError();
    return NetworkChanges(std::move(socket));
}

bool NetworkChanges::wait_for_next(Wait const& wait) {
    if (!wait_ready(socket_.get(), POLLIN, wait)) return false;
    std::array<char, 8192> ignored;
    while (recv(socket_.get(), ignored.data(), ignored.size(), 0) > 0 || errno == ENOBUFS) continue;
    return true;
}

void NetworkChanges::wait_until_settled(Wait const& wait) {
    while (wait_for_next(Wait(wait, std::chrono::milliseconds(1500)))) continue;
}

}  // namespace tolmo
