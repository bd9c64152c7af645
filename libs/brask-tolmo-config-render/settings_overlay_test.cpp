/*
 * Runs small YAML profiles through the functions that lay the app's settings over a profile, and
 * compares the outcome with an expected document. A table row holds a label, the profile before
 * and the profile after. The function under test edits the mapping in place, so a row whose two
 * documents are equal shows that it leaves such a profile alone.
 */
#include "brask-tolmo-config-render/settings_overlay.h"

#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

TEST(SettingsOverlay, ClosesWhatTheSettingsDoNotOpen) {
    // The null mtu and the tagged null device must not reach a profile: without an mtu of its own
    // it ends with none, and its 9000 stays.
    auto const base = from_yaml(
        "{socks-port: 1, port: 2, redir-port: 3, tproxy-port: 4, external-controller: ':9', mode: rule,"
        " tun: {stack: gvisor, mtu: null, device: !t ~}}");
    expect_yaml({{"nothing there", "{}", "{external-controller: '', mode: rule, tun: {stack: gvisor}}"},
                 {"a profile with its own",
                  "{socks-port: 7, redir-port: 8, tproxy-port: 9, tun: {mtu: 9000, stack: x}}",
                  "{tun: {mtu: 9000, stack: gvisor}, redir-port: 8, external-controller: '', mode: rule}"}},
                [&](Mapping& config) { overlay_base_config(config, base, {}); });
    // With the switches on, the base's value wins over the profile's: port 7 becomes 2.
    expect_yaml({{"all open", "{port: 7}",
                  "{port: 2, socks-port: 1, external-controller: ':9', mode: rule, tun: {stack: gvisor}}"}},
                [&](Mapping& config) {
                    overlay_base_config(config, base,
                                        {.socks = true, .http = true, .external_controller = true});
                });
    // Closing a port takes a base that names it. Here socks-port 7 stays though socks isn't open,
    // while the base above made it go.
    expect_yaml(
        {{"what the base doesn't speak of stays", "{socks-port: 7, tun: off}", "{socks-port: 7, tun: off}"}},
        [&](Mapping& config) { overlay_base_config(config, from_yaml("{tun: ~}"), {}); });
}

TEST(SettingsOverlay, OpensTheDnsPortOnlyToThisMachine) {
    // Only the host is replaced, and the port 53 is kept. An empty address stays empty, since it
    // opens no port.
    expect_yaml({{"every address", "{dns: {listen: ':53', a: 1}}", "{dns: {listen: '127.0.0.1:53', a: 1}}"},
                 {"one of the network", "{dns: {listen: '[fd00::1]:53'}}", "{dns: {listen: '127.0.0.1:53'}}"},
                 {"loopback", "{dns: {listen: '[::1]:53'}}", "{dns: {listen: '[::1]:53'}}"},
                 {"none", "{dns: {listen: ''}}", "{dns: {listen: ''}}"},
                 {"others are welcome", "{allow-lan: true, dns: {listen: ':53'}}",
                  "{allow-lan: true, dns: {listen: ':53'}}"}},
                keep_dns_port_local);
}

TEST(SettingsOverlay, GivesTunAnMtu) {
    expect_yaml({{"missing", "{tun: {}}", "{tun: {mtu: 1500}}"},
                 {"null", "{tun: {mtu: ~, a: 1}}", "{tun: {mtu: 1500, a: 1}}"},
                 {"set", "{tun: {mtu: 9000}}", "{tun: {mtu: 9000}}"},
                 {"no TUN", "{a: 1}", "{a: 1}"}},
                ensure_tun_mtu);
}

TEST(SettingsOverlay, OpensLoopbackAddressesToTheNetwork) {
    // Tells whether the address became "*". The second parameter is a Value, so that the text
    // "true" can be tried too: only a real boolean opens the address.
    auto bind = [](std::string_view address, Value allow_lan) {
        Mapping config{{"allow-lan", std::move(allow_lan)}, {"bind-address", address}};
        normalize_bind_address(config);
        return config["bind-address"] == Value("*");
    };
    // In the short forms the last number fills all bytes that remain: 16777215 is the largest for
    // three bytes and 65535 for two. The list below has the numbers one above.
    for (auto loopback : {" [::1] ", "LocalHost", "127.0.0.1", "127.1", "127.0.1", "127.000.000.001",
                          "+127.+1", "127.16777215", "127.255.65535", "0:0:0:0:0:0:0:1"}) {
        EXPECT_TRUE(bind(loopback, true)) << loopback;
        EXPECT_FALSE(bind(loopback, false)) << loopback;
        EXPECT_FALSE(bind(loopback, "true")) << loopback;
    }
    for (auto other : {"", "[", "127", "127.", "127.16777216", "127.256.1", "127.0.65536", "127.0.0.256",
                       "127.0.0.0.1", "0.0.0.0", "::ffff:127.0.0.1", "::", "192.168.1.1", "127.0.0.-1"})
        EXPECT_FALSE(bind(other, true)) << other;
}

}  // namespace
}  // namespace tolmo
