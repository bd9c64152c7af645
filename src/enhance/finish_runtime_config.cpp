#include "enhance/finish_runtime_config.h"

#include "brask-tolmo-config-render/proxies.h"
#include "brask-tolmo-runtime-bundle/normalize.h"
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
    TRY(normalize_runtime_providers(config, home, own_names));
    prune_tunnel_proxy_references(config);
    if (mixed_port_override) config.set("mixed-port", mixed_port_override);
    return {};
}

}  // namespace tolmo
