/*
 * Hands the core a configuration file through its API and restarts the core if that fails.
 */
#include "brask-tolmo-logging/log.h"
#include "core/manager/core_manager.h"
#include "utils/dirs.h"

namespace tolmo {

Result<> CoreManager::apply_config_to_core(std::filesystem::path const& file, Wait const& wait) {
    constexpr auto category = LogCategory::Core;
    auto reloaded = needs_.core.reload_config(true, TRY(path_to_string(file)), wait);
    if (reloaded) return {};
    log_warn(category, "Failed to apply configuration by mihomo api, restart core to apply it, error msg: {}",
             reloaded.failure().message());
    // From here the restart alone decides the result; the error of the reload is only in the log.
    auto restarted = restart_core_inner(wait);
    if (!restarted) log_error(category, "Failed to restart core: {}", restarted.failure().full());
    return std::move(restarted).context("failed to apply the configuration");
}

}  // namespace tolmo
