// The named permissions of a plugin. Each allows or denies some of its commands, and the default set lists those that
// hold without further grants.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tolmo {

struct PluginPermission {
    std::string identifier;
    std::vector<std::string> allowed;
    std::vector<std::string> denied;
};

struct PermissionManifest {
    std::vector<std::string> default_set;  // identifiers, in the order of the core's endpoints
    std::map<std::string, PluginPermission, std::less<>> permissions;
};

// For the commands that reach the core itself: one permission that allows each, "allow-get-version", and
// one that denies it.
PermissionManifest core_api_permissions();

}  // namespace tolmo
