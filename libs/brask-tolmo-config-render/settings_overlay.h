// The program's own settings, laid over a profile's configuration.
#pragma once

#include "data/value.h"

namespace tolmo {

// Which of the core's optional doors are open.
struct Listeners {
    bool socks = false;
    bool http = false;
    bool external_controller = false;
};

// Lays the base configuration over the other one. Keys of "tun" are merged one by one.
void overlay_base_config(Mapping& config, Mapping const& base, Listeners const& enabled);

// Gives the TUN device an MTU, if there is a "tun" without one.
void ensure_tun_mtu(Mapping& config);

// When others in the network may connect, listening on this machine's loopback makes no sense:
// such an address becomes "*".
void normalize_bind_address(Mapping& config);

}  // namespace tolmo
