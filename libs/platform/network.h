// The machine's network interfaces.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include <sys/types.h>

#include "base/descriptor.h"
#include "base/failure.h"
#include "base/wait.h"
#include "platform/address.h"

namespace tolmo {

struct NetworkInterface {
    struct Address {
        bool is_v6;
        std::string text;  // "192.168.1.2", "fe80::1"
    };
    std::string name;
    std::vector<Address> addresses;
    std::optional<std::string> hardware_address;  // "52:54:00:12:34:56"
};

// The interfaces that lead out of the machine through a device, and are connected.
Result<std::vector<NetworkInterface>> connected_interfaces();

std::set<std::string> addresses_of_interface(std::string const& name);
// Of all interfaces that are switched on.
std::set<std::string> own_addresses();
// False if the kernel was started without IPv6. Then it refuses all routing rules for that.
bool kernel_has_ipv6();
// Whether a new one can have an IPv6 address. Administrators and VPNs switch that off.
bool new_interfaces_can_have_ipv6();
// False for one that is switched off, which has no routes.
bool is_network_interface_up(std::string const& name);

// The way that this user's traffic takes to an address.
struct Route {
    std::string device;       // empty if it gets nowhere
    bool is_default = false;  // the network's own way for all that nothing leads elsewhere

    // Whether another program, such as a VPN, has what should go to this TUN device.
    bool bypasses(std::string_view tun_device) const {
        return !device.empty() && !is_default && device != tun_device;
    }
};
Result<Route> find_route(IpAddress const& address);
// Whether another program has the traffic in general that should go to this TUN device, for one version of IP.
bool others_have_traffic_of(std::string_view tun_device, int family);

// Whether a TUN device may have this name, which must not be another device's.
bool can_be_tun_device(std::string const& name);
// Those that a process has open. Only root can tell for other users' processes.
std::set<std::string> tun_devices_of(pid_t process);

// Devices, addresses, routing rules and routes that come or go. A busy machine can have thousands of routes, so only those
// for a large part of all addresses count, such as a default route.
//
//     auto changes = TRY(NetworkChanges::follow());
//     do look_at_the_network(); while (changes.wait_for_next(wait));
class NetworkChanges {
public:
    static Result<NetworkChanges> follow();
    // Whether there has been one since the last call, or is before `wait` ends.
    bool wait_for_next(Wait const& wait);
    // Until there has been none for a while: the core uses a new device one second after the last.
    void wait_until_settled(Wait const& wait);

private:
    explicit NetworkChanges(Descriptor socket) : socket_(std::move(socket)) {}

    Descriptor socket_;
};

}  // namespace tolmo
