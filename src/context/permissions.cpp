/*
 * Derives an allowing and a denying permission from each command of the core's endpoints and puts
 * the allowing one in the default set.
 */
#include "context/permissions.h"

#include <algorithm>

#include "corelink/endpoints.h"

namespace tolmo {

PermissionManifest core_api_permissions() {
    PermissionManifest manifest;
    for (auto const& endpoint : corelink::endpoints()) {
        std::string command(endpoint.command), name = command;
        // Only the identifiers take hyphens; the lists keep the command's own spelling.
        std::ranges::replace(name, '_', '-');
        PluginPermission allow{"allow-" + name, {command}, {}};
        PluginPermission deny{"deny-" + name, {}, {command}};
        manifest.default_set.push_back(allow.identifier);
        manifest.permissions.emplace(allow.identifier, allow);
        manifest.permissions.emplace(deny.identifier, deny);
    }
    return manifest;
}

}  // namespace tolmo
