// The groups and nodes of the running core, as the page shows them.
//
//     auto const view = TRY(get_proxy_view(config.runtime.latest()->config, core, pool, wait));
#pragma once

#include "base/threads.h"
#include "brask-tolmo-proxy-view/build_proxy_view.h"
#include "corelink/mihomo.h"

namespace tolmo {

// `runtime` is the configuration that the core runs with, if it is known. Fails only if the core doesn't
// tell its nodes.
Result<ProxyViewV1> get_proxy_view(std::optional<Mapping> const& runtime, corelink::Mihomo const& core,
                                   ThreadPool& pool, Wait const& wait);

ConfiguredGroups collect_configured_groups(Mapping const& runtime);

}  // namespace tolmo
