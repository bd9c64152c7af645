#include "service/tun_dns.h"

#include <set>

#include <ifaddrs.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <poll.h>

#include "base/files.h"
#include "base/folder_tree.h"
#include "base/print_error.h"
#include "base/system_error.h"
#include "platform/address.h"
#include "service/service_process.h"

namespace tolmo::service {

namespace {

using namespace std::chrono_literals;

// Becomes readable when a device or an address comes or goes.
Descriptor watch_network() {
    Descriptor changes(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE));
    sockaddr_nl const groups{.nl_family = AF_NETLINK,
                             .nl_pad = 0,
                             .nl_pid = 0,
                             .nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR};
    if (!changes || bind(changes.get(), reinterpret_cast<sockaddr const*>(&groups), sizeof groups) != 0)
        print_error("failed to watch the network's devices: {}\n", SystemError().message());
    return changes;
}

// The TUN devices that a process has open, as the kernel tells.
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

// The core answers queries at the address after its own.
std::optional<std::string> address_after(sockaddr const& address) {
    IpAddress next{.family = address.sa_family};
    std::size_t size = 0;
    if (address.sa_family == AF_INET) {
        size = sizeof(in_addr);
        std::memcpy(&next.bytes, &reinterpret_cast<sockaddr_in const&>(address).sin_addr, size);
    } else if (address.sa_family == AF_INET6) {
        size = sizeof(in6_addr);
        next.bytes = reinterpret_cast<sockaddr_in6 const&>(address).sin6_addr;
        if (IN6_IS_ADDR_LINKLOCAL(&next.bytes)) return std::nullopt;  // the kernel's, not the core's
    } else {
        return std::nullopt;
    }
    while (size > 0 && ++next.bytes.s6_addr[size - 1] == 0) --size;
    return next.text();
}

Result<> set_dns(unsigned device, std::vector<std::string> const& servers, Wait const& wait) {
    auto const resolvectl = [&](std::string const& what, std::vector<std::string> values) {
        values.insert(values.begin(), {what, std::to_string(device)});
        return run_tool("resolvectl", values, Wait(wait, 10s));
    };
    if (servers.empty()) return resolvectl("revert", {});
    TRY(resolvectl("domain", {"~."}));
    TRY(resolvectl("default-route", {"true"}));
    return resolvectl("dns", servers);
}

}  // namespace

TunDns::TunDns(pid_t core)
    : core_(core), thread_("tun-dns", [this, changes = watch_network()](Wait const& wait) {
          if (changes) follow(changes.get(), wait);
      }) {}

TunDns::Servers TunDns::find_servers() const {
    Servers servers;
    ifaddrs* list = nullptr;
    auto const names = tun_devices_of(core_);
    if (names.empty() || getifaddrs(&list) != 0) return servers;
    std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> const owner(list, freeifaddrs);
    for (auto const* entry = list; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr || !names.contains(entry->ifa_name)) continue;
        auto const device = if_nametoindex(entry->ifa_name);
        if (auto server = address_after(*entry->ifa_addr); server && device)
            servers[device].push_back(*std::move(server));
    }
    return servers;
}

void TunDns::follow(int changes, Wait const& wait) {
    Servers set;
    do {
        std::array<char, 8192> ignored;
        while (recv(changes, ignored.data(), ignored.size(), 0) > 0 || errno == ENOBUFS) continue;
        if (is_missing("/run/systemd/resolve"))
            continue;  // another resolver, which sends its queries to the device
        auto wanted = find_servers();
        for (auto const& [device, servers] : set) {
            std::array<char, IF_NAMESIZE> name;
            if (!wanted.contains(device) && if_indextoname(device, name.data())) wanted[device] = {};
        }
        for (auto const& [device, servers] : wanted) {
            if (auto const known = set.find(device); known != set.end() && known->second == servers) continue;
            if (auto const done = set_dns(device, servers, wait))
                set[device] = servers;
            else if (!wait.ended())
                print_error("failed to tell systemd-resolved of the core's DNS server: {}\n",
                            done.failure().full());
        }
    } while (wait_ready(changes, POLLIN, wait));
}

}  // namespace tolmo::service
