// The keys of a core configuration that the program treats specially.
#pragma once

#include <algorithm>
#include <array>
#include <string_view>

namespace tolmo {

using KeyName = std::string_view;

// Owned by the settings: changes by merge documents and scripts are reverted.
inline constexpr std::array<KeyName, 12> guarded_keys = {
    "external-controller",
    "external-controller-pipe",
    "external-controller-cors",
    "secret",
    "mixed-port",
    "socks-port",
    "port",
    "mode",
    "allow-lan",
    "log-level",
    "ipv6",
    "unified-delay",
};

// Guarded keys of "tun", as far as the base configuration sets them; "enable" always does.
inline constexpr std::array<KeyName, 9> tun_keys = {
    "stack",    "device",       "auto-route", "route-exclude-address", "auto-detect-interface", "dns-hijack",
    "dns-mode", "strict-route", "mtu",
};

// A profile that sets one of these in its "dns" gets the DNS override only after the user has agreed.
inline constexpr std::array<KeyName, 3> dns_fingerprint_keys = {
    "proxy-server-nameserver",
    "proxy-server-nameserver-policy",
    "nameserver-policy",
};

// The order of a finished configuration: these first, then whatever else there is, then the long lists.
inline constexpr std::array<KeyName, 12> leading_keys = {
    "mode",      "redir-port", "tproxy-port", "mixed-port",          "socks-port", "port",
    "allow-lan", "log-level",  "ipv6",        "external-controller", "secret",     "unified-delay",
};
inline constexpr std::array<KeyName, 5> trailing_keys = {
    "proxies", "proxy-providers", "proxy-groups", "rule-providers", "rules",
};

// Proxies that the core always defines.
inline constexpr std::array<KeyName, 6> builtin_targets = {
    "DIRECT", "REJECT", "REJECT-DROP", "COMPATIBLE", "PASS", "PASS-RULE",
};
constexpr bool is_builtin_target(std::string_view name) {
    return std::ranges::count(builtin_targets, name) > 0;
}

}  // namespace tolmo
