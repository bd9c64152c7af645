/*
 * Checks the edits to "tun", "dns" and "hosts" on small YAML documents. The first tests compare a
 * profile before and after one call. The later ones also check what a call returns: whether DNS
 * was on, and which entries of an override were accepted.
 */
#include "brask-tolmo-config-render/tun_dns.h"

#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

TEST(TunDns, WritesTheSwitchAlone) {
    // With TUN off the DNS section isn't touched, not even "dns: off". A "tun" that is no mapping
    // gives way to one that holds only the switch.
    expect_yaml({{"no TUN", "{dns: off}", "{dns: off, tun: {enable: false}}"},
                 {"something else", "{tun: 5, a: 1}", "{tun: {enable: false}, a: 1}"}},
                [](Mapping& config) { prepare_tun_dns(config, false); });
}

TEST(TunDns, PreparesFakeAddresses) {
    // In the third row a blank IPv6 range is filled in, a null IPv4 range stays, and the mode 5
    // counts as unnamed because it isn't text. In the last row another mode gets no fake addresses
    // and no "ipv6": only the switch changes, and the empty server list goes.
    expect_yaml(
        {{"nothing there", "{ipv6: false}",
          "{ipv6: false, dns: {enable: true, ipv6: false, enhanced-mode: fake-ip, fake-ip-range: "
          "198.18.0.1/16},"
          " tun: {enable: true}}"},
         {"with IPv6", "{tun: {a: 1}, ipv6: true}",
          "{tun: {a: 1, enable: true}, ipv6: true, dns: {enable: true, ipv6: true, enhanced-mode: fake-ip,"
          " fake-ip-range: 198.18.0.1/16, fake-ip-range6: '2001:2::0/64'}}"},
         {"the profile's own ranges",
          "{ipv6: true, dns: {fake-ip-range6: ' ', fake-ip-range: ~, enhanced-mode: 5}}",
          "{ipv6: true, dns: {fake-ip-range6: '2001:2::0/64', fake-ip-range: ~, enhanced-mode: 5, enable: "
          "true,"
          " ipv6: true}, tun: {enable: true}}"},
         {"another mode", "{dns: {enable: false, enhanced-mode: redir-host, nameserver: []}, a: 1}",
          "{dns: {enable: true, enhanced-mode: redir-host}, a: 1, tun: {enable: true}}"}},
        [](Mapping& config) { prepare_tun_dns(config, true); });
}

TEST(TunDns, LeavesOutTheSystemsServers) {
    // An empty "fallback" stays, but a list that held only "system" loses its key. In the policy,
    // 'geosite:cn' goes and +.a.example stays, since only the latter has a dot. The single
    // "system" in the third row is first removed and then replaced by the two default servers.
    expect_yaml({{"among others", "{dns: {nameserver: [1.1.1.1, system], fallback: []}}",
                  "{dns: {nameserver: [1.1.1.1], fallback: []}}"},
                 {"alone",
                  "{dns: {default-nameserver: [system], nameserver-policy: {'geosite:cn': DHCP://system, "
                  "+.a.example: system}}}",
                  "{dns: {nameserver-policy: {+.a.example: system}}}"},
                 {"where the core wants one", "{dns: {respect-rules: true, proxy-server-nameserver: system}}",
                  "{dns: {respect-rules: true, proxy-server-nameserver: [223.5.5.5, 1.1.1.1]}}"},
                 {"no list", "{dns: ~}", "{dns: ~}"}},
                leave_out_system_servers);
}

TEST(TunDns, KnowsWhetherTheCoreWouldAnswer) {
    // The spelling matters: "Yes" counts as on and "yEs" doesn't, while a quoted 'on' does.
    for (auto const& [enable, answers] : {std::pair("true", true),
                                          {"Yes", true},
                                          {"'on'", true},
                                          {"yEs", false},
                                          {"off", false},
                                          {"~", false}}) {
        // fmt turns doubled braces into single ones, so "off" gives {dns: {enable: off}}.
        auto config = from_yaml(fmt::format("{{dns: {{enable: {}}}}}", enable));
        EXPECT_EQ(ensure_dns_answers(config), answers) << enable;
        // Whatever the answer about the past, DNS is on afterwards.
        EXPECT_EQ(config["dns"]["enable"], Value(true)) << enable;
    }
}

struct OverrideCase {
    std::string_view name;
    // The profile, the user's override, and the profile with the override applied.
    std::string_view before, document, after;
    std::string_view accepted;  // "dns" and "hosts" that the guard gets
};

TEST(TunDns, LaysTheOverrideOver) {
    for (auto const& [name, before, document, after, accepted] : std::initializer_list<OverrideCase>{
             {"both sections", "{hosts: {x: y}, dns: {enable: true, nameserver: [a]}}",
              "{dns: {nameserver: [b], ipv6: true}, hosts: {c: d}}",
              "{hosts: {c: d}, dns: {enable: true, nameserver: [b], ipv6: true, fake-ip-range6: "
              "'2001:2::0/64'}}",
              "{dns: {nameserver: [b], ipv6: true}, hosts: {c: d}}"},
             {"empty values say nothing", "{hosts: {x: y}}",
              "{dns: {enable: false, a: [], b: {}, c: ~, d: \"\\u3000 \", e: 0, f: !t ~}, hosts: {}}",
              "{hosts: {x: y}, dns: {e: 0, f: !t ~}}", "{dns: {e: 0, f: !t ~}}"},
             {"keys at the top", "{}", "{hosts: {c: d}, nameserver: [b]}",
              "{hosts: {c: d}, dns: {nameserver: [b]}}", "{dns: {nameserver: [b]}, hosts: {c: d}}"},
             {"no mapping", "{dns: {a: 1}}", "{dns: off, nameserver: [b], hosts: 5}", "{dns: {a: 1}}",
              "{dns: {}}"},
             {"nothing", "{a: 1}", "{dns: {}}", "{a: 1, dns: {}}", "{dns: {}}"}}) {
        auto config = from_yaml(before);
        auto taken = apply_dns_override(config, from_yaml(document));
        EXPECT_EQ(write_yaml(config), same_yaml(after)) << name;
        // Both parts are put into one document for the comparison. "hosts" is added only if it was
        // accepted, so an expected {dns: {}} also shows that no hosts were taken.
        Mapping got{{"dns", taken.dns}};
        if (taken.hosts) got.set("hosts", *taken.hosts);
        EXPECT_EQ(write_yaml(got), same_yaml(accepted)) << name;
    }
}

}  // namespace
}  // namespace tolmo
