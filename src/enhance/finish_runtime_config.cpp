#include "enhance/finish_runtime_config.h"

#include "base/files.h"
#include "brask-tolmo-config-render/proxies.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/dashboard.h"
#include "brask-tolmo-runtime-bundle/normalize.h"
#include "data/json.h"
#include "utils/home_entries.h"

namespace tolmo {

Result<> finish_runtime_config(Mapping& config, std::uint16_t mixed_port_override,
                               std::string const& startup_script) {
    auto const home = TRY(resolve_existing(TRY(app_home_dir())));
    std::vector<std::string_view> own_names;
    for (auto const& entry : words_of<HomeEntry>()) own_names.push_back(entry.text);
    // The user may keep the script here too. A download in its place would run at the next start.
    auto const script = resolve_local_provider(home, startup_script);
    auto const script_name = script ? destination_below(home, *script).value_or("") : "";
    own_names.push_back(std::string_view(script_name).substr(0, script_name.find('/')));
    auto const origins_file = home / text_of(HomeEntry::ProviderOrigins);
    auto const known = read_json(read_text(origins_file).value_or("{}")).value_or(Mapping());
    auto origins = known.mapping() ? *known.mapping() : Mapping();
    TRY(normalize_runtime_providers(config, home, own_names, origins));
    if (Value(origins) != known)
        if (auto saved = save_file_atomically(origins_file, write_json(origins)); !saved)
            log_failure(LogCategory::Config, saved.failure());
    if (auto marked = mark_dashboard_folder(config, home); !marked)
        log_failure(LogCategory::Config, marked.failure());
    prune_tunnel_proxy_references(config);
    if (mixed_port_override) config.set("mixed-port", mixed_port_override);
    return {};
}

}  // namespace tolmo
