// Applies the program's own settings to a profile's configuration.
#pragma once

#include "data/value.h"

namespace tolmo {

// Which of the core's optional listeners are enabled.
struct Listeners {
    bool socks = false;
    bool http = false;
    bool external_controller = false;
};

// Copies the base configuration's keys into `config`, whose keys must be lowercase. Keys of "tun" are merged one by
// one.
void overlay_base_config(Mapping& config, Mapping const& base, Listeners const& enabled);

// Gives the TUN device an MTU, if there is a "tun" without one.
void ensure_tun_mtu(Mapping& config);

// With "allow-lan" off, the core's DNS port serves only this machine, like its proxy ports.
void keep_dns_port_local(Mapping& config);

// With "allow-lan" on, replaces a loopback "bind-address" with "*", since no other machine could reach
// it.
void normalize_bind_address(Mapping& config);

}  // namespace tolmo
