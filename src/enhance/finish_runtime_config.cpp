#include "enhance/finish_runtime_config.h"

#include "brask-tolmo-config-render/proxies.h"
#include "brask-tolmo-runtime-bundle/normalize.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

// What of ours lies at the top of the home folder. The core runs there too, and would write a provider's
// download wherever a subscription tells it to.
constexpr std::string_view own_names[] = {
    "config.yaml",
    "tolmo.yaml",
    "profiles.yaml",
    "dns_config.yaml",
    "brask-tolmo.yaml",
    "brask-tolmo-check.yaml",
    "window_state.json",
    "singleton-instance.json",
    "singleton-instance.lock",
    ".encryption_key",
    ".brask-tolmo-service-owner-token",
    "profiles",
    "icons",
    "logs",
    "update_cache",
    "brask-tolmo-nox-backup",
};

}  // namespace

Result<> finish_runtime_config(Mapping& config, std::uint16_t mixed_port_override) {
    TRY(normalize_runtime_providers(config, TRY(app_home_dir()), own_names));
    prune_tunnel_proxy_references(config);
    if (mixed_port_override) config.set("mixed-port", mixed_port_override);
    return {};
}

}  // namespace tolmo
