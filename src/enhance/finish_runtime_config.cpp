#include "enhance/finish_runtime_config.h"

#include "base/files.h"
#include "brask-tolmo-config-render/proxies.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/core_home.h"
#include "brask-tolmo-runtime-bundle/dashboard.h"
#include "brask-tolmo-runtime-bundle/normalize.h"
#include "data/json.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

// Otherwise each reload has the core fall back to the groups' first nodes, which may be DIRECT.
void keep_chosen_nodes(Mapping& config) {
    auto* profile = config.edit("profile");
    if (auto* settings = profile ? profile->edit_untagged().mapping() : nullptr)
        settings->set("store-selected", true);
}

}  // namespace

Result<> finish_runtime_config(Mapping& config, std::uint16_t mixed_port_override, bool is_users_own) {
    auto const core_home = TRY(resolve_existing(TRY(core_home_dir())));
    remove_misplaced_folders(core_home);
    auto const origins_file = TRY(home_path(HomeEntry::ProviderOrigins));
    auto const known = read_json(read_text(origins_file).value_or("{}")).value_or(Mapping());
    auto origins = known.mapping() ? *known.mapping() : Mapping();
    TRY(normalize_runtime_providers(config, core_home, origins, is_users_own));
    if (Value(origins) != known)
        if (auto saved = save_file_atomically(origins_file, write_json(origins)); !saved)
            log_failure(LogCategory::Config, saved.failure());
    if (auto marked = mark_dashboard_folder(config, core_home); !marked)
        log_failure(LogCategory::Config, marked.failure());
    prune_tunnel_proxy_references(config);
    keep_chosen_nodes(config);
    if (mixed_port_override) config.set("mixed-port", mixed_port_override);
    return {};
}

}  // namespace tolmo
