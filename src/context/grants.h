// Which commands a page may call, and what those may touch.
//
//     if (!context.grants.admits("plugin:dialog|open", {.window = "main", .view = "main", .own_page = true})) …
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "context/permissions.h"
#include "data/value.h"

namespace tolmo {

using ScopeId = std::uint64_t;

// Values are path patterns, as texts or as {"path": …}, or address patterns: {"url": …}.
struct GrantScope {
    List allow;
    List deny;
};

// Where a call comes from. Our windows hold one view each, which is called like its window.
struct CallOrigin {
    std::string_view window;
    std::string_view view;
    bool own_page;
};

// Admits the program's own pages in the window "main", whatever their view is called.
struct CommandGrant {
    bool main_view = false;        // admits also a view "main" in another window
    std::optional<ScopeId> scope;  // what the command may touch, if that is limited
};

struct CommandGrantTable {
    // By "plugin:fs|read_file". Equal entries stay apart, since each may name a scope.
    std::map<std::string, std::vector<CommandGrant>, std::less<>> allowed;
    std::map<ScopeId, GrantScope> command_scopes;
    std::map<std::string, GrantScope, std::less<>> global_scopes;  // by plugin

    // The program's own pages may call all of its own commands, and those of plugins that are
    // granted. Other pages may call nothing.
    bool admits(std::string_view command, CallOrigin const& from) const;
    // The grants that admit a plugin's command; their scopes say what it may touch.
    std::vector<CommandGrant> matching(std::string_view command, CallOrigin const& from) const;
    // Whether a scope of the command allows this address.
    bool allows_url(std::string_view command, std::string_view url) const;
};

// The commands of "mihomo" are those that the default set of its manifest allows.
CommandGrantTable command_grants(PermissionManifest const& core_api);

}  // namespace tolmo
