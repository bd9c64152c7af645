/*
 * Edits a built configuration in place so that the core can run with it on this machine. The one
 * failure it returns is that of core_home_dir(), before the configuration is touched. Trouble with
 * the download or dashboard folder is logged, and the remaining steps still run.
 */
#include "enhance/finish_runtime_config.h"

#include "brask-tolmo-config-render/proxies.h"
#include "brask-tolmo-config-render/tun_dns.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/core_home.h"
#include "brask-tolmo-runtime-bundle/dashboard.h"
#include "brask-tolmo-runtime-bundle/normalize.h"
#include "brask-tolmo-runtime-bundle/tailscale_logins.h"
#include "data/core_boolean.h"
#include "platform/folders.h"
#include "platform/name_servers.h"
#include "utils/dirs.h"

namespace tolmo {

Result<> finish_runtime_config(Mapping& config, std::string_view profile, std::uint16_t mixed_port_override) {
    auto const core_home = TRY(core_home_dir());
    remove_unusable_files(core_home);
    normalize_runtime_providers(config, profile);
    // A list of type "file" can read what another one downloads. The core sees it come only if the folder is there before.
    if (auto made = make_private_folder(core_home / download_folder(profile)); !made)
        log_failure(LogCategory::Config, made.failure());
    set_tailscale_login_folders(config, profile);
    set_dashboard_folder(config);
    // Comes after set_dashboard_folder(), since the folder to mark is known only from the
    // configuration.
    if (auto marked = mark_dashboard_folder(config, core_home); !marked)
        log_failure(LogCategory::Config, marked.failure());
    prune_tunnel_proxy_references(config);
    // A value that the core wouldn't read as a boolean counts as off.
    if (core_boolean(config["tun"]["enable"]).value_or(false) && has_local_resolver())
        leave_out_system_servers(config);
    if (mixed_port_override) config.set("mixed-port", mixed_port_override);
    return {};
}

}  // namespace tolmo
