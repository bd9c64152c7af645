/*
 * Runs the functions on small YAML texts and compares the whole result, so a case also fails if
 * something changes that should have stayed. Each row holds a title, the input and the expected
 * output, and the function under test comes last. The weights are checked as plain sums instead.
 */
#include "brask-tolmo-config-render/proxies.h"

#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

// The keys are written as "Proxies" and "DNS" on purpose: the function has to lowercase them
// before it can find the list, and must do so even if there is no proxy to change. The bare `x`
// shows that entries without a type pass through.
TEST(Proxies, HysteriaGetsAListUnderAlpn) {
    expect_yaml({{"only hysteria, only texts",
                  "{Proxies: [{type: hysteria, alpn: h3}, {type: hysteria2, alpn: h3}, {type: hysteria, "
                  "alpn: [h3]}, x]}",
                  "{proxies: [{type: hysteria, alpn: [h3]}, {type: hysteria2, alpn: h3}, {type: hysteria, "
                  "alpn: [h3]}, x]}"},
                 {"none", "{DNS: {}}", "{dns: {}}"}},
                run_builtin_hy_alpn);
}

// For providers, what matters is where the value lands: in the nodes themselves for `inline`, in
// "override" for `http` and `file`. Provider c has its own answer there and keeps it, and e is no
// mapping at all.
TEST(Proxies, NodesCarryUdpUnlessTheySayNo) {
    expect_yaml(
        {{"only a missing key, and only where no server or core refuses it",
          "{proxies: [{type: ss}, {type: vmess, udp: }, {type: ss, udp: false}, {type: trojan, udp: 'no'}, "
          "{type: socks5}, {type: snell}, {type: http}, x]}",
          "{proxies: [{type: ss, udp: true}, {type: vmess, udp: true}, {type: ss, udp: false}, "
          "{type: trojan, udp: 'no'}, {type: socks5}, {type: snell}, {type: http}, x]}"},
         {"lists of providers",
          "{proxy-providers: {a: {type: http}, b: {type: file, override: {additional-prefix: b}}, "
          "c: {type: http, override: {udp: false}}, d: {type: inline, payload: [{type: ss}]}, e: x}}",
          "{proxy-providers: {a: {type: http, override: {udp: true}}, b: {type: file, "
          "override: {additional-prefix: b, udp: true}}, "
          "c: {type: http, override: {udp: false}}, d: {type: inline, payload: [{type: ss, udp: true}]}, "
          "e: x}}"},
         {"none", "{proxies: , proxy-providers: }", "{proxies: , proxy-providers: }"}},
        let_nodes_carry_udp);
}

// In the provider case, the first group keeps the undefined x because p is left under its "use".
// The second loses its only provider, so x goes and becomes the default, while p stays as the name
// of a provider. In the case without quotes, 1 and 007 must remain two different names, and the
// number 1.5 is known as '1.5E+00'.
TEST(Proxies, GroupsLoseWhatNothingDefines) {
    expect_yaml(
        {{"proxies, groups and the core's own",
          "{proxies: [a, {name: b}], proxy-groups: ["
          "{name: g, proxies: [DIRECT, PASS-RULE, a, gone, b, 5, h]}, {name: h}]}",
          "{proxies: [a, {name: b}], proxy-groups: [{name: g, proxies: [DIRECT, PASS-RULE, a, b, 5, h]}, "
          "{name: h}]}"},
         {"the name of a default stays",
          "{proxies: [a], proxy-groups: [{proxies: [gone, DIRECT]}, {proxies: [a, gone, DIRECT]}]}",
          "{proxies: [a], proxy-groups: [{proxies: [DIRECT], default-selected: gone}, {proxies: [a, "
          "DIRECT]}]}"},
         {"members may come from a provider",
          "{proxy-providers: {p: {}}, proxy-groups: ["
          "{use: [p, gone, 5], proxies: [x]}, {use: [gone], proxies: [x, p]}]}",
          "{proxy-providers: {p: {}}, proxy-groups: [{use: [p], proxies: [x]}, {use: [], proxies: [p], "
          "default-selected: x}]}"},
         {"names without quotes",
          "{proxies: [{name: 2024}, {name: 1.5}], proxy-providers: {1: {}, 007: {}}, proxy-groups: ["
          "{proxies: ['2024', 2024, '1.5E+00', COMPATIBLE]}, {use: [1, '007', 2]}]}",
          "{proxies: [{name: 2024}, {name: 1.5}], proxy-providers: {1: {}, 007: {}}, proxy-groups: ["
          "{proxies: ['2024', 2024, '1.5E+00', COMPATIBLE]}, {use: [1, '007']}]}"},
         {"odd members", "{proxy-groups: [{proxies: gone}, gone, {use: p, proxies: [gone]}]}",
          "{proxy-groups: [{proxies: gone}, gone, {use: p, proxies: []}]}"}},
        prune_proxy_group_references);
}

// Removing a key moves the last one into its place, so the expected order in the first case is
// network, target, address. Names are compared with case: `direct` is dropped although `DIRECT` is
// known.
TEST(Proxies, TunnelsLoseWhatNothingDefines) {
    expect_yaml(
        {{"the last key moves into the gap", "{tunnels: [{network: n, proxy: gone, address: a, target: t}]}",
          "{tunnels: [{network: n, target: t, address: a}]}"},
         {"what is known stays",
          "{proxies: [{name: a}, b], proxy-groups: [{name: g}], proxy-providers: {p: {}}, tunnels: ["
          "{proxy: a}, {proxy: g}, {proxy: DIRECT}, {proxy: 5}, x, {proxy: b}, {proxy: PASS}, {proxy: "
          "direct}, {proxy: p}]}",
          "{proxies: [{name: a}, b], proxy-groups: [{name: g}], proxy-providers: {p: {}}, tunnels: ["
          "{proxy: a}, {proxy: g}, {proxy: DIRECT}, {proxy: 5}, x, {proxy: b}, {proxy: PASS}, {}, {}]}"},
         {"the core's own", "{tunnels: [{proxy: REJECT-DROP}, {proxy: GLOBAL}, {proxy: ''}]}",
          "{tunnels: [{proxy: REJECT-DROP}, {proxy: GLOBAL}, {}]}"},
         {"no list", "{tunnels: off}", "{tunnels: off}"}},
        prune_tunnel_proxy_references);
}

TEST(Proxies, GroupsHaveMembersThatTheyDoNotName) {
    // Both calls that use these two nodes rely on their weights: abc has 16 + 3 = 19 and the
    // number 12, read as two characters, has 16 + 2 = 18.
    auto const weight = [](std::string_view groups) {
        return weight_of_members({{"proxies", read_yaml("[{name: abc}, {name: 12}]").take()},
                                  {"proxy-groups", read_yaml(groups).take()}});
    };
    // The first group weighs 19 for abc and 17 for G, the second 22 for DIRECT. "use" adds nothing
    // by itself, and neither does the entry that is no group.
    EXPECT_EQ(weight("[{proxies: [abc, G]}, {proxies: [DIRECT]}, {use: [p]}, x]"), 19 + 17 + 22);
    // Each group takes in all nodes, 37, and the first names abc once more: 2 * 37 + 19 = 93.
    EXPECT_EQ(weight("[{include-all: true, proxies: [abc]}, {include-all-proxies: 1}]"), 2 * (19 + 18) + 19);
    EXPECT_EQ(weight("[{include-all-providers: true}, {include-all: false}]"), 0);
    // Two providers weigh 20,000 even if they are empty and there are no groups.
    EXPECT_EQ(weight_of_members({{"proxy-providers", Mapping{{"a", Mapping()}, {"b", Mapping()}}}}), 20'000);
}

}  // namespace
}  // namespace tolmo
