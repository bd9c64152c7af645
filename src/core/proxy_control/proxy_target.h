// What the settings ask of the desktop's proxy. Pure functions.
//
//     auto target = desired_proxy_target(settings, mixed_port, server_port, script_number);
//     TRY(write_desktop_proxy(target.setting, wait));
#pragma once

#include "sysrelay/desktop_proxy.h"

namespace tolmo {

struct ITolmo;

// Where the local server has the PAC script.
inline constexpr std::string_view pac_path = "/commands/pac";

struct ProxyTarget {
    ProxySetting setting;
    std::uint16_t mixed_port = 0;     // the PAC script has it, but not the script's address
    std::uint64_t script_number = 0;  // in that address: browsers read the script again only at another one
    // As configured; absent unless both the proxy and its guard are on.
    std::optional<std::uint64_t> guard_seconds;

    bool is_on() const { return !std::holds_alternative<ProxyOff>(setting); }
    // At least a second.
    Duration guard_interval() const;
    bool operator==(ProxyTarget const&) const = default;
};

ProxyTarget desired_proxy_target(ITolmo const& settings, std::uint16_t mixed_port, std::uint16_t server_port,
                                 std::uint64_t script_number);

// The user's script or the built-in one, with the port filled in.
std::string pac_script(ITolmo const& settings, std::uint16_t mixed_port);

}  // namespace tolmo
