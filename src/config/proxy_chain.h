// Proxies that are dialled through other proxies: each names the one before it as its "dialer-proxy".
//
//     TRY(check_proxy_chain(*runtime.config, names));    // names is ["Tokyo", "Paris"]
//     runtime.chain = {names};
//     link_proxy_chain(runtime);                         // Paris is dialled through Tokyo
//     proxy_chain_to(proxies, "Paris");                  // both proxies, Tokyo first
#pragma once

#include "config/runtime.h"

namespace tolmo {

// The proxies from the first hop to `exit_node`; none if that one is dialled directly.
List proxy_chain_to(List const& proxies, std::string_view exit_node);

// Fails if a name is not that of a proxy of the configuration, since only those can be chained, or comes twice.
Result<> check_proxy_chain(Mapping const& config, List const& names);

// Has the proxies of a new build dialled as its chain says, whatever links the profile gives them; all others keep theirs.
// If one is missing, nothing changes but the chain's `missing`.
void link_proxy_chain(IRuntime& runtime);

}  // namespace tolmo
