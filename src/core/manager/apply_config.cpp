#include "core/manager/apply_config.h"

#include "brask-tolmo-logging/log.h"
#include "utils/dirs.h"

namespace tolmo {

Result<> apply_config_to_core(corelink::Mihomo const& core, Sidecar& sidecar,
                              std::filesystem::path const& file, Wait const& wait) {
    constexpr auto category = LogCategory::Core;
    auto reloaded = core.reload_config(true, TRY(path_to_string(file)), wait);
    if (reloaded) return {};
    log_warn(category, "Failed to apply configuration by mihomo api, restart core to apply it, error msg: {}",
             reloaded.failure().message());
    auto restarted = sidecar.start_core_by_sidecar(wait);
    if (!restarted) log_error(category, "Failed to restart core: {}", restarted.failure().full());
    return std::move(restarted).context("failed to apply the configuration");
}

}  // namespace tolmo
