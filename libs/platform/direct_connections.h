// Ends the TCP connections of this machine's programs that lead past a TUN device, though a new one would go there. What
// stays: connections within the machine and its network, those that came from outside, such as remote logins, those that
// are bound to a device or marked, as other VPNs' are, and the core's own.
//
//     TRY(end_direct_connections(AF_INET, "tolmo0", core));
//
// Needs CAP_NET_ADMIN, and a kernel with CONFIG_INET_DIAG_DESTROY, which is usual.
#pragma once

#include <string>

#include <sys/types.h>

#include "base/failure.h"

namespace tolmo {

Result<> end_direct_connections(int family, std::string const& tun_device, pid_t core);

}  // namespace tolmo
