// The machine's network interfaces.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/failure.h"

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

// Those that lead out of the machine through a device, and are connected.
Result<std::vector<NetworkInterface>> connected_interfaces();

bool has_network_interface(std::string const& name);
// Whether a TUN device may have this name, which must not be another device's.
bool can_be_tun_device(std::string const& name);

}  // namespace tolmo
