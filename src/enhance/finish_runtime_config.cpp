#include "enhance/finish_runtime_config.h"

#include "brask-tolmo-config-render/proxies.h"
#include "brask-tolmo-runtime-bundle/normalize.h"
#include "utils/home_entries.h"

namespace tolmo {

Result<> finish_runtime_config(Mapping& config, std::uint16_t mixed_port_override) {
    std::vector<std::string_view> own_names;
    for (auto const& entry : words_of<HomeEntry>()) own_names.push_back(entry.text);
    TRY(normalize_runtime_providers(config, TRY(app_home_dir()), own_names));
    prune_tunnel_proxy_references(config);
    if (mixed_port_override) config.set("mixed-port", mixed_port_override);
    return {};
}

}  // namespace tolmo
