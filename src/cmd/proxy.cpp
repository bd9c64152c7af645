#include "brask-tolmo-draft/draft.h"
#include "cmd/commands.h"
#include "config/runtime.h"
#include "feat/proxy_view.h"

namespace tolmo {

namespace {

Result<ProxyViewV1> current_view(Draft<IRuntime>& runtime, corelink::Mihomo& core, ThreadPool& pool,
                                 Wait const& wait) {
    return get_proxy_view(runtime.latest()->config, core, pool, wait);
}

}  // namespace

std::span<Command const> proxy_commands() {
    static constexpr Command rows[] = {
        command<current_view>("get_proxy_view"),
    };
    return rows;
}

}  // namespace tolmo
