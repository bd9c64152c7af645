// Proxies that are dialled through other proxies: each names the one before it as its "dialer-proxy".
#pragma once

#include "base/value.h"

namespace tolmo {

// The proxies from the first hop to `exit_node`; none if that one is dialled directly.
List proxy_chain_to(List const& proxies, std::string_view exit_node);

}  // namespace tolmo
