// Joins what the core and the runtime configuration say about nodes and groups to one view of them.
#pragma once

#include "brask-tolmo-proxy-view/proxy_view.h"
#include "corelink/provider.h"

namespace tolmo {

// What the configuration says about a group, as far as it helps to tell nodes of one name apart.
struct ConfiguredGroup {
    std::vector<Text> uses;           // providers, in the order in which the group draws from them
    std::vector<Text> exclude_types;  // in any letter case
};

struct ConfiguredGroups {
    std::vector<Text> names;  // in their order, without "GLOBAL"
    std::map<Text, ConfiguredGroup> entries;
};

// `providers` is null if the core didn't tell them.
ProxyViewV1 build_proxy_view(corelink::Proxies const& proxies, corelink::ProxyProviders const* providers,
                             ConfiguredGroups const& configured);

}  // namespace tolmo
