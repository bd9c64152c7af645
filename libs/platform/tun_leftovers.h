// Tidying up after a core that was killed while TUN mode was on. Its device and routes go with it, but not its
// routing rules, one of which can make IPv6 unreachable, nor the firewall table that leads other machines' and
// containers' traffic to its port. The rules of TunRoutes are removed, too.
//
//     TRY(remove_tun_leftovers());     // before a core's start, and after its end
#pragma once

#include "base/failure.h"

namespace tolmo {

// Needs CAP_NET_ADMIN. Does nothing as long as a device still carries the routes that the rules lead to.
Result<> remove_tun_leftovers();

}  // namespace tolmo
