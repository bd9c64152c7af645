#include "context/permissions.h"

namespace tolmo {

std::span<std::string_view const> core_api_commands() {
    static constexpr std::string_view commands[] = {
        "update_controller",
        "update_secret",
        "get_version",
        "flush_fakeip",
        "flush_dns",
        "get_connections",
        "close_all_connections",
        "close_connection",
        "get_groups",
        "get_group_by_name",
        "delay_group",
        "get_proxy_providers",
        "get_proxy_provider_by_name",
        "update_proxy_provider",
        "healthcheck_proxy_provider",
        "healthcheck_node_in_provider",
        "get_proxies",
        "get_proxy_by_name",
        "select_node_for_group",
        "unfixed_proxy",
        "delay_proxy_by_name",
        "get_rules",
        "get_rule_providers",
        "update_rule_provider",
        "get_base_config",
        "reload_config",
        "patch_base_config",
        "update_geo",
        "restart",
        "upgrade_core",
        "upgrade_ui",
        "upgrade_geo",
        "ws_traffic",
        "ws_memory",
        "ws_connections",
        "ws_connections_count",
        "ws_logs",
        "ws_disconnect",
        "clear_all_ws_connections",
    };
    return commands;
}

PermissionManifest core_api_permissions() {
    PermissionManifest manifest;
    for (auto command : core_api_commands()) {
        std::string name(command);
        std::ranges::replace(name, '_', '-');
        PluginPermission allow{"allow-" + name, {std::string(command)}, {}};
        PluginPermission deny{"deny-" + name, {}, {std::string(command)}};
        manifest.default_set.push_back(allow.identifier);
        manifest.permissions.emplace(allow.identifier, allow);
        manifest.permissions.emplace(deny.identifier, deny);
    }
    return manifest;
}

}  // namespace tolmo
