// Whether the core's TUN device gets this machine's traffic. The core reports what it has set up, and doesn't notice what
// other programs do to the device, the routes and the routing rules; the kernel does.
//
//     auto const state = tun_state(settings["tun"]);       // of GET /configs
#pragma once

#include "data/value.h"

namespace tolmo::corelink {

enum class TunState : std::uint8_t {
    Starting,  // the core has only just started, and hasn't come to it
    Missing,   // it is off, refused or taken away: traffic leaves directly
    Bypassed,  // another program, such as a VPN, leads the traffic elsewhere
    Working,
};

TunState tun_state(Value const& reported);

}  // namespace tolmo::corelink
