// Proxies that are dialled through other proxies: each names the one before it as its "dialer-proxy".
//
//     set_proxy_chain(proxies, List::of("Tokyo", "Paris"));     // Paris is dialled through Tokyo
//     proxy_chain_to(proxies, "Paris");                         // both proxies, Tokyo first
#pragma once

#include "data/value.h"

namespace tolmo {

// The proxies from the first hop to `exit_node`; none if that one is dialled directly.
List proxy_chain_to(List const& proxies, std::string_view exit_node);

// Makes this the only chain: a list of names from the first hop to the exit node. Anything else is none.
void set_proxy_chain(List& proxies, Value const& chain);

}  // namespace tolmo
