// What a plugin's commands are called when somebody allows or denies them.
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
    std::vector<std::string> default_set;  // identifiers, in the order in which the commands are told
    std::map<std::string, PluginPermission, std::less<>> permissions;
};

// The commands that reach the core itself: "plugin:mihomo|get_version" and so on.
std::span<std::string_view const> core_api_commands();

// One permission that allows each command, "allow-get-version", and one that denies it.
PermissionManifest core_api_permissions();

}  // namespace tolmo
