// Proxies that are dialled through other proxies: each names the one before it as its "dialer-proxy".
//
//     TRY(set_proxy_chain(runtime, List::of("Tokyo", "Paris")));    // Paris is dialled through Tokyo
//     proxy_chain_to(proxies, "Paris");                             // both proxies, Tokyo first
#pragma once

#include "config/runtime.h"

namespace tolmo {

// The proxies from the first hop to `exit_node`; none if that one is dialled directly.
List proxy_chain_to(List const& proxies, std::string_view exit_node);

// Replaces the chain that was set before: a list of names from the first hop to the exit node. Anything else is
// none. The profile's own links stay, and one that an earlier chain has replaced comes back. Fails if a name is
// not that of a proxy of the configuration: only those can be chained.
Result<> set_proxy_chain(IRuntime& runtime, Value const& chain);

}  // namespace tolmo
