#include "brask-tolmo-config-render/settings_overlay.h"

#include "brask-tolmo-config-render/config_keys.h"
#include "data/core_boolean.h"
#include "platform/address.h"

namespace tolmo {

void overlay_base_config(Mapping& config, Mapping const& base, Listeners const& enabled) {
    for (auto const& [key, value] : base) {
        auto* text = key.untagged().text();
        auto name = text ? text->view() : "";
        if (name == "tun") {
            if (!value.mapping()) continue;
            auto& tun = edit_section(config, "tun");
            for (auto const& [tun_key, tun_value] : *value.mapping())
                if (!tun_value.untagged().is_null()) tun.set(tun_key, tun_value);
        } else if ((name == "socks-port" && !enabled.socks) || (name == "port" && !enabled.http) ||
                   name == "tproxy-port") {
            config.remove(name);
        } else if (name == "external-controller" && !enabled.external_controller) {
            config.set(name, "");
        } else if (name != "redir-port") {
            config.set(key, value);
        }
    }
}

void ensure_tun_mtu(Mapping& config) {
    auto* tun = config["tun"].mapping();
    if (tun && (*tun)["mtu"].is_null()) edit_section(config, "tun").set("mtu", 1500);
}

void keep_dns_port_local(Mapping& config) {
    auto const* address = config["dns"].untagged()["listen"].untagged().text();
    if (!address || core_boolean(config["allow-lan"]).value_or(false)) return;
    auto const colon = address->view().rfind(':');
    if (colon == std::string_view::npos || is_loopback(address->view().substr(0, colon))) return;
    edit_section(config, "dns").set("listen", fmt::format("127.0.0.1{}", address->view().substr(colon)));
}

void normalize_bind_address(Mapping& config) {
    auto* address = config["bind-address"].untagged().text();
    if (core_boolean(config["allow-lan"]).value_or(false) && address && is_loopback(*address))
        config.set("bind-address", "*");
}

}  // namespace tolmo
