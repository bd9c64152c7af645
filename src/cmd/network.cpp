/*
 * Shows the page the desktop's proxy setting and the machine's network interfaces, and registers
 * the delay test and the copying of the proxy environment. The two proxy functions read the same
 * current setting and take one half each, the fixed proxy or the PAC address. Both interface
 * functions start from connected_interfaces but treat its failure differently.
 */
#include "cmd/network.h"

#include "cmd/commands.h"
#include "core/instance/instance_server.h"
#include "core/proxy_control/proxy_control.h"
#include "corelink/mihomo.h"
#include "feat/proxy_env.h"
#include "feat/test_delay.h"
#include "platform/network.h"
#include "shell/shell.h"

namespace tolmo {

namespace {

Result<SystemProxy> get_sys_proxy(ProxyControl& proxy, Wait const& wait) {
    auto const fixed = TRY(proxy.current(wait)).fixed;
    return SystemProxy{fixed.enable, fmt::format("{}:{}", fixed.host, fixed.port), fixed.bypass};
}

Result<AutoProxy> get_auto_proxy(ProxyControl& proxy, Wait const& wait) {
    auto const pac = TRY(proxy.current(wait)).pac;
    return AutoProxy{pac.enable, pac.url};
}

std::vector<std::string> get_network_interfaces() {
    std::vector<std::string> names;
    // A failure to list the interfaces gives an empty list here, while get_network_interfaces_info
    // returns the failure.
    if (auto found = connected_interfaces())
        for (auto const& one : *found) names.push_back(one.name);
    return names;
}

Result<std::vector<NetworkInterfaceView>> get_network_interfaces_info() {
    std::vector<NetworkInterfaceView> views;
    for (auto const& found : TRY(connected_interfaces())) {
        // The reference holds for this turn of the loop only; the next emplace_back may move the
        // views.
        auto& view = views.emplace_back(found.name, std::vector<InterfaceAddress>(), found.hardware_address);
        for (auto const& address : found.addresses) {
            // The alternative chosen here is all that tells the page which kind of address it is,
            // as both carry the same text field.
            if (address.is_v6)
                view.addr.push_back(V6{{address.text}});
            else
                view.addr.push_back(V4{{address.text}});
        }
    }
    return views;
}

}  // namespace

std::span<Command const> network_commands() {
    static constexpr Command rows[] = {
        command<get_sys_proxy>("get_sys_proxy"),
        command<get_auto_proxy>("get_auto_proxy"),
        command<&InstanceServer::embedded_server_port>("get_embedded_server_port").may_fail(),
        command<get_network_interfaces>("get_network_interfaces"),
        command<get_network_interfaces_info>("get_network_interfaces_info"),
        command<test_delay>("test_delay", {"url"}).may_fail(),
        command<copy_brask_env>("copy_brask_env"),
    };
    return rows;
}

}  // namespace tolmo
