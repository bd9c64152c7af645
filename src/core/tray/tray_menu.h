// The tray's menu as plain data:
//
//     auto groups = collect_tray_groups(proxies, runtime->config);
//     auto menu = build_tray_menu({.mode = "rule"}, settings, profiles, groups);
//
// feat/desktop_actions.cpp carries out what is picked.
#pragma once

#include "brask-tolmo-profile/profiles.h"
#include "config/tolmo.h"
#include "corelink/proxy.h"
#include "shell/desktop.h"

namespace tolmo {

// A profile's item has the identifier "profiles_" + uid.
inline constexpr std::string_view profile_item_prefix = "profiles_";
// A node's item has the identifier "proxy_" + group + "_" + node. Names with "_" make that ambiguous, so the
// item's payload holds the group and the node.
inline constexpr std::string_view node_item_prefix = "proxy_";
// On GNOME, and if there are too many nodes, a group has no submenu, but an item with the identifier "group_" + group, which
// shows it in the window.
inline constexpr std::string_view group_item_prefix = "group_";

// What the menu needs of one of the core's groups.
struct TrayGroup {
    struct Member {
        Text name;
        Text label;  // with its newest delay, unless there are many
    };
    Text name;
    std::optional<Text> now;
    std::vector<Member> members;
};

// The groups that are neither hidden nor empty: those of the runtime configuration in its order, then the rest.
std::vector<TrayGroup> collect_tray_groups(corelink::Proxies const& proxies,
                                           std::optional<Mapping> const& runtime);

struct TrayMenuState {
    std::string mode = "rule";
    bool system_proxy_on = false;
    bool tun_on = false;
    bool tun_capable = false;
    bool lightweight_on = false;
    bool loading_providers = false;
    std::string_view version;
    bool for_gnome = false;
};

// In the current language.
std::vector<TrayIcon::Item> build_tray_menu(TrayMenuState const& state, ITolmo const& settings,
                                            IProfiles const& profiles, std::span<TrayGroup const> groups);

}  // namespace tolmo
