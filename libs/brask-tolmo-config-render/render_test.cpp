#include "brask-tolmo-config-render/render.h"

#include <gmock/gmock.h>

#include "data/json.h"
#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

ChainItemHandle merge_item(std::string uid, std::string_view document) {
    return std::make_shared<ChainItem>(
        ChainItem{.uid = std::move(uid), .type = ChainType::Merge, .merge = from_yaml(document)});
}

// A script whose main() does this with `config` and `name`.
ChainItemHandle script_item(std::string uid, std::string_view body) {
    return std::make_shared<ChainItem>(
        ChainItem{.uid = std::move(uid),
                  .type = ChainType::Script,
                  .script = fmt::format("function main(config, name) {{ {}; return config }}", body)});
}

ScriptLogEntry discarded(std::string_view key) {
    return {"warn", fmt::format("`{}` is managed by Settings; the value written here was discarded", key)};
}

TEST(Render, AnEmptyProfileHasTheSettings) {
    RenderInputs inputs;
    inputs.base_config = from_yaml("{mixed-port: 7897, mode: rule, tun: {stack: gvisor}, secret: s}");
    auto result = render_config(std::move(inputs), Wait());
    EXPECT_EQ(
        write_yaml(result.config),
        same_yaml("{mode: rule, mixed-port: 7897, secret: s, tun: {stack: gvisor, enable: false, mtu: 1500},"
                  " proxies: [], proxy-groups: [], rules: []}"));
    EXPECT_THAT(result.present_keys, ElementsAre("proxies", "proxy-groups", "rules"));
    EXPECT_THAT(result.item_logs, ElementsAre(Pair("", IsEmpty()), Pair("Script", IsEmpty())));
}

TEST(Render, ItemsActInOrderOnWhatTheSettingsLeft) {
    RenderInputs inputs;
    auto& profile = inputs.profile;
    profile.config = from_yaml(
        "{Mode: direct, mixed-port: 1, rules: ['MATCH,a'], proxies: [{name: a}], proxy-groups: ["
        "{name: g, type: select, proxies: [a, gone]}]}");
    profile.profile_name = "home";
    profile.profile_proxies = std::make_shared<ChainItem>(
        ChainItem{.type = ChainType::Proxies, .edits = {.append = {from_yaml("{name: new}")}}});
    profile.profile_rules = profile.profile_proxies;  // the wrong type for its place: skipped
    profile.global_merge = merge_item("m1", "{x: global merge, mixed-port: 2, tun: {stack: system, z: 1}}");
    profile.global_script =
        script_item("s1", "console.log(`${name} ${config['mixed-port']}`); config.hosts = {a: 'b'}");
    profile.profile_merge = merge_item("m2", "{X: profile merge, mixed-port: 7897}");
    profile.profile_script = script_item("s2",
                                         "config.Y = config.x; config['socks-port'] = 9; delete "
                                         "config['mixed-port']; config['Mixed-Port'] = 3");
    inputs.base_config = from_yaml("{mixed-port: 7897, mode: rule, tun: {stack: gvisor}}");
    auto result = render_config(std::move(inputs), Wait());

    EXPECT_EQ(
        write_yaml(result.config),
        same_yaml("{mode: rule, mixed-port: 7897, tun: {stack: gvisor, enable: false, z: 1, mtu: 1500},"
                  " x: profile merge, hosts: {a: b}, y: profile merge, proxies: [{name: a}, {name: new}],"
                  " proxy-groups: [{name: g, type: select, proxies: [new, a]}], rules: "
                  "['MATCH,a']}"));
    EXPECT_THAT(result.discarded_keys, ElementsAre("mixed-port", "socks-port", "tun.stack"));
    EXPECT_THAT(result.present_keys, ElementsAre("hosts", "mixed-port", "mode", "proxies", "proxy-groups",
                                                 "rules", "socks-port", "tun", "x", "y"));
    EXPECT_THAT(result.item_logs,
                ElementsAre(Pair("m1", ElementsAre(discarded("mixed-port"), discarded("tun.stack"))),
                            Pair("s1", ElementsAre(ScriptLogEntry{"log", "\"home 2\""})),
                            Pair("s2", ElementsAre(discarded("mixed-port"), discarded("socks-port")))));
}

TEST(Render, ASubscriptionCannotGetPastTheSettingsWithAnotherSpellingOfTheirKeys) {
    RenderInputs inputs;
    inputs.enable_builtin_enhanced = true;
    inputs.profile.is_subscription = true;
    inputs.profile.config = from_yaml(
        "{external-controller: a, secret: b, allow-lan: false, External-Controller: '0.0.0.0:9090',"
        " !tag secret: known, ALLOW-LAN: true, Socks-Port: 1080, Own-Key: kept,"
        " External-Controller-TLS: '0.0.0.0:9443'}");
    inputs.base_config =
        from_yaml("{external-controller: '127.0.0.1:9097', secret: s, allow-lan: false, socks-port: 7898}");
    auto const config = render_config(std::move(inputs), Wait()).config;
    EXPECT_EQ(config["external-controller"], Value(""));
    EXPECT_EQ(config["secret"], Value("s"));
    EXPECT_EQ(config["allow-lan"], Value(false));
    EXPECT_FALSE(config.contains("socks-port"));
    EXPECT_FALSE(config.contains("external-controller-tls"));
    EXPECT_EQ(config["own-key"], Value("kept"));
}

TEST(Render, PortsAtOneAddressWouldKeepThisMachineOutSoOthersAre) {
    struct Case {
        std::string_view address;
        std::optional<std::string_view> used;
    };
    for (auto const& [address, used] : {Case{"eth0"},
                                        {"198.51.100.7"},
                                        {"5"},
                                        {"'[fd00::7]'"},
                                        {"0.0.0.0", "*"},
                                        {"'::'", "*"},
                                        {"'[::]'", "*"},
                                        {"127.0.0.1", "*"},
                                        {"''", ""}}) {
        SCOPED_TRACE(address);
        RenderInputs inputs;
        inputs.base_config = from_yaml("{allow-lan: true}");
        inputs.profile.config =
            from_yaml(fmt::format("{{bind-address: {}, dns: {{listen: ':53'}}}}", address));
        auto const rendered = render_config(inputs, Wait());
        EXPECT_EQ(rendered.left_out_keys.empty(), used.has_value());
        EXPECT_EQ(rendered.config["allow-lan"], Value(used.has_value()));
        EXPECT_EQ(rendered.config["dns"]["listen"], Value(used ? ":53" : "127.0.0.1:53"));
        if (used) {
            EXPECT_EQ(rendered.config["bind-address"], Value(*used));
        }
    }
}

TEST(Render, ASubscriptionOpensNothingAndNamesNothingThatIsMissing) {
    constexpr auto text = R"(
Listeners: [{type: http}]
!!binary bGlzdGVuZXJz: [{type: socks}]
!t tunnels: [x]
iptables: {enable: true}
ss-config: x
vmess-config: ''
tuic-server: {enable: false, listen: x}
external-ui-name: ../profiles
external-doh-server: /configs
external-controller-routing-mark: 1
interface-name: lo
routing-mark: 1
geo-auto-update: true
bind-address: eth0
skip-auth-prefixes: [0.0.0.0/0]
dns: {!t listen: ':53', listen-routing-mark: 1}
ntp: {write-to-system: true, server: x}
tls: {custom-certifactes: [x], certificate: y}
tun: {enable: true, auto-route: false, mtu: 1400, !t include-uid: [1], Exclude-UID: [0], file-descriptor: 0, new-key: x}
)";
    RenderInputs inputs;
    inputs.base_config = from_yaml("{external-controller: ':9097', allow-lan: false}");
    inputs.listeners.external_controller = true;
    inputs.profile.is_subscription = true;
    inputs.profile.config = from_yaml(text);
    auto result = render_config(inputs, Wait());
    EXPECT_THAT(
        result.left_out_keys,
        ElementsAre("listeners", "tunnels", "ss-config", "iptables", R"(external-ui-name: "../profiles")",
                    "external-doh-server", "interface-name", "routing-mark",
                    "external-controller-routing-mark", "dns.listen-routing-mark", "ntp.write-to-system",
                    "tls.custom-certifactes", R"(tun: {"include-uid":[1],"Exclude-UID":[0],"new-key":"x"})"));
    for (auto key :
         {"listeners", "tunnels", "iptables", "ss-config", "vmess-config", "tuic-server", "external-ui-name",
          "external-doh-server", "interface-name", "routing-mark", "external-controller-routing-mark",
          "geo-auto-update", "bind-address", "skip-auth-prefixes"})
        EXPECT_FALSE(result.config.contains(key)) << key;
    EXPECT_EQ(result.config["ntp"], Value(Mapping{{"server", "x"}}));
    EXPECT_EQ(result.config["tls"], Value(Mapping{{"certificate", "y"}}));
    EXPECT_EQ(result.config["tun"], Value(Mapping{{"enable", false}, {"mtu", 1400}}));
    EXPECT_EQ(result.config["dns"], Value(Mapping()));

    inputs.profile.is_subscription = false;
    auto const own = render_config(inputs, Wait());
    EXPECT_THAT(own.left_out_keys, IsEmpty());
    for (auto key : {"listeners", "tunnels", "iptables", "interface-name", "routing-mark"})
        EXPECT_TRUE(own.config.contains(key)) << key;
    inputs.profile.is_subscription = true;

    inputs.profile.config = from_yaml("{external-ui-name: board}");
    inputs.profile.global_merge = merge_item("m",
                                             "{listeners: [1], routing-mark: 1, interface-name: lo,"
                                             "dns: {listen: ':53'}, tun: {include-uid: [1]}}");
    result = render_config(inputs, Wait());
    EXPECT_THAT(result.left_out_keys, IsEmpty());
    for (auto key : {"listeners", "routing-mark", "interface-name", "external-ui-name"})
        EXPECT_TRUE(result.config.contains(key)) << key;
    EXPECT_EQ(result.config["dns"]["listen"], Value(":53"));
    EXPECT_EQ(result.config["tun"]["include-uid"], Value(List::of(1)));

    inputs.listeners.external_controller = false;
    EXPECT_FALSE(render_config(inputs, Wait()).config.contains("external-ui-name"));
}

TEST(Render, NoIntervalEndsTheCore) {
    RenderInputs inputs;
    inputs.profile.config = from_yaml(
        "{proxy-groups: [{name: a, interval: -1}, {name: b, interval: 300}, "
        "{name: c, interval: 9999999999}, {name: d, Interval: '-1'}], proxy-providers: {p: {type: inline, "
        "health-check: {enable: true, interval: -1}}}, ntp: {enable: true, interval: 200000000}}");
    auto const config = render_config(std::move(inputs), Wait()).config;
    EXPECT_EQ(write_json(config["proxy-groups"]),
              R"([{"name":"a"},{"name":"b","interval":300},{"name":"c"},{"name":"d"}])");
    EXPECT_EQ(write_json(config["proxy-providers"]["p"]["health-check"]), R"({"enable":true})");
    EXPECT_EQ(write_json(config["ntp"]), R"({"enable":true})");
}

TEST(Render, OnlyACoreThatStillLoadsShowsAnUpdateIntervalOf0) {
    for (auto const& [hours, shown] :
         std::initializer_list<std::pair<std::string_view, std::string_view>>{{"0", "null"},
                                                                              {"0x0", "null"},
                                                                              {"3000000", "null"},
                                                                              {"-0.5", "null"},
                                                                              {"24", "24"},
                                                                              {"-1", "-1"},
                                                                              {"", "null"}}) {
        RenderInputs inputs;
        inputs.profile.config =
            from_yaml(fmt::format("{{geo-auto-update: true, geo-update-interval: {}}}", hours));
        auto const config = render_config(std::move(inputs), Wait()).config;
        EXPECT_EQ(write_json(config["geo-update-interval"]), shown) << hours;
        EXPECT_EQ(config["geo-auto-update"].boolean(false), shown != "null" || hours.empty()) << hours;
    }
}

TEST(Render, ASubscriptionReadsNoFileOfTheUsers) {
    constexpr auto text = R"(
proxies:
- {name: a, type: ssh, Private_Key: keys//////////////////////////////////////me}
- {name: b, type: ss, plugin-opts: {mode: tls, Certificate: "-----BEGIN /../me.pem", private-key: me.key}}
- {name: c, type: trojan, private-key: "-----BEGIN PRIVATE KEY-----\nMC4C", certificate: "-----BEGIN CERTIFICATE-----\nMIIB"}
- {name: d, type: wireguard, private-key: eCtXsJZ27+4PbhDkHnB923tkUn2Gj59wZw5wFA75MnU=}
proxy-providers:
  mine: {Type: file, path: mine.yaml, override: {Dialer-Proxy: a, skip-cert-verify: true}}
  down: {type: http, url: u, path: list.yaml, override: {dialer-proxy: a, skip-cert-verify: true}}
  again: {type: file, path: list.yaml, dialer-proxy: a}
  given: {type: inline, Payload: [{name: e, type: ssh, private-key: id_rsa}]}
rule-providers: {mine: {type: file, path: rules.yaml}}
proxy-groups:
- {name: G, type: select, use: [mine]}
- {name: H, type: select, use: [mine, down]}
)";
    RenderInputs inputs;
    inputs.profile.config = from_yaml(text);
    auto const path = [](RenderResult const& result, std::string_view section, std::string_view provider) {
        return result.config[section][provider]["path"];
    };
    EXPECT_EQ(path(render_config(inputs, Wait()), "proxy-providers", "mine"), Value("mine.yaml"));

    inputs.profile.is_subscription = true;
    auto result = render_config(inputs, Wait());
    EXPECT_THAT(result.left_out_keys,
                ElementsAre(R"(proxy-providers.path: "mine.yaml")", R"(rule-providers.path: "rules.yaml")",
                            "proxies.private-key", "payload.private-key"));
    EXPECT_EQ(path(result, "proxy-providers", "mine"), Value("downloads/none"));
    EXPECT_EQ(path(result, "rule-providers", "mine"), Value("downloads/none"));
    EXPECT_EQ(path(result, "proxy-providers", "again"), Value("list.yaml")) << "which is downloaded";
    auto const& nodes = *result.config["proxies"].list();
    EXPECT_EQ(nodes[0], Value(from_yaml("{name: a, type: ssh}")));
    EXPECT_EQ(nodes[1]["plugin-opts"], Value(from_yaml("{mode: tls}")));
    for (auto const i : {2, 3}) EXPECT_TRUE(nodes[i].mapping()->contains("private-key")) << i;
    EXPECT_EQ(result.config["proxy-providers"]["given"]["payload"],
              Value(List::of(from_yaml("{name: e, type: ssh}"))));
    auto const& groups = *result.config["proxy-groups"].list();
    EXPECT_EQ(groups[0]["empty-fallback"], Value("REJECT")) << "else it would connect directly";
    EXPECT_TRUE(groups[1]["empty-fallback"].is_null());

    // What the user adds isn't reached over the subscription's nodes, whatever names it has guessed.
    inputs.profile.global_merge =
        merge_item("m", "proxy-providers: {mine: {path: mine.yaml}, down: {type: file, path: mine.yaml}}");
    result = render_config(inputs, Wait());
    for (auto const name : {"mine", "down"}) {
        EXPECT_EQ(path(result, "proxy-providers", name), Value("mine.yaml"));
        EXPECT_EQ(result.config["proxy-providers"][name]["override"], Value(Mapping{{"udp", true}})) << name;
    }
    auto const by_which_node = [&] { return result.config["proxy-providers"]["again"]["dialer-proxy"]; };
    EXPECT_EQ(by_which_node(), Value("a")) << "its own list";

    inputs.profile.global_merge = merge_item("m", "proxy-providers: {again: {path: mine.yaml}}");
    result = render_config(inputs, Wait());
    EXPECT_EQ(by_which_node(), Value()) << "a list of the user's";
}

TEST(Render, AGroupWithoutNodesDoesNotConnectDirectly) {
    RenderInputs inputs;
    auto const fallback = [&](std::string const& profile) {
        inputs.profile.config = from_yaml("{proxies: [{name: a, type: ss}], " + profile + "}");
        return (*render_config(inputs, Wait()).config["proxy-groups"].list())[0]["empty-fallback"];
    };
    EXPECT_EQ(fallback("proxy-groups: [{name: G, include-all: true, filter: b}]"), Value("REJECT"));
    EXPECT_EQ(fallback("proxy-groups: [{name: G, include-all: true, empty-fallback: DIRECT}]"),
              Value("DIRECT"));
    EXPECT_EQ(fallback("proxy-groups: [{name: G, proxies: [a]}]"), Value());
}

TEST(Render, TunModeWorksWhateverTheProfileAndItsItemsSay) {
    RenderInputs inputs;
    inputs.enable_tun_mode = true;
    inputs.base_config = from_yaml("{tun: {stack: gvisor}}");
    inputs.profile.config = from_yaml(
        "{tun: {device: a name, mtu: 9000}, dns: {enhanced-mode: redir-host, fake-ip-range: 198.20.0.1/16, "
        "fake-ip-range6: ''}}");
    inputs.profile.global_merge = merge_item("m", "{dns: {enable: false}, tun: {dns-hijack: [8.8.8.8]}}");
    auto const result = render_config(inputs, Wait());
    EXPECT_THAT(result.left_out_keys,
                ElementsAre(R"(tun.device: "a name")", R"(tun.dns-hijack: ["8.8.8.8"])", "dns.enable"));
    EXPECT_EQ(result.config["dns"]["enable"], Value(true));
    EXPECT_EQ(result.config["tun"], from_yaml("{enable: true, stack: gvisor, mtu: 9000}"));
    EXPECT_EQ(result.config["sniffer"]["enable"], Value(true));
    EXPECT_EQ(result.config["sniffer"]["skip-dst-address"], Value(List::of("198.20.0.1/16")));

    inputs.enable_tun_mode = false;
    auto const without_tun = render_config(inputs, Wait());
    EXPECT_THAT(without_tun.left_out_keys, IsEmpty());
    EXPECT_TRUE(without_tun.config["sniffer"].is_null());

    inputs.enable_tun_mode = true;
    inputs.profile.config = from_yaml("{sniffer: {enable: false}}");
    EXPECT_EQ(render_config(inputs, Wait()).config["sniffer"], from_yaml("{enable: false}"));
}

TEST(Render, ScriptsFindWordsInNamesThatAreNumbers) {
    RenderInputs inputs;
    inputs.profile.config = from_yaml(
        "{proxies: [{name: 2024, type: ss}, {name: a, type: ss}], proxy-groups: [{name: G, proxies: [2024, "
        "a]}]}");
    inputs.profile.profile_script = script_item(
        "s",
        "config.proxies = config.proxies.filter(one => one.name.includes('20'));"
        "const names = config.proxies.map(one => one.name);"
        "config['proxy-groups'].forEach(one => one.proxies = one.proxies.filter(n => names.includes(n)))");
    auto const config = render_config(std::move(inputs), Wait()).config;
    EXPECT_EQ(write_json(config["proxies"]), R"([{"name":2024,"type":"ss","udp":true}])");
    EXPECT_EQ(write_json(config["proxy-groups"]), R"([{"name":"G","proxies":[2024]}])");
}

TEST(Render, ScriptsLeaveWhatTheyDoNotChangeAsItWasWritten) {
    constexpr auto profile = R"(
dns:
  nameserver-policy:
    geosite:cn: 1.1.1.1
    +.a.example: 2.2.2.2
    '*': 3.3.3.3
more:
- password: 12345678901234567
  id: 18446744073709551615
- octal: 0123
  port: 09001
  real: 1.0
  spelled: 1_000
  infinite: .inf
  text: '0123'
)";
    auto const with_script = [&](std::string const& script) {
        RenderInputs inputs;
        inputs.profile.config = *read_core_yaml(profile)->mapping();
        inputs.profile.profile_script = script_item("s", script);
        auto const config = render_config(std::move(inputs), Wait()).config;
        return write_yaml(Mapping{{"dns", config["dns"]}, {"more", config["more"]}});
    };
    EXPECT_EQ("\n" + with_script("config.x = 1"), profile);
    EXPECT_EQ("\n" + with_script("config.more.forEach(one => one.udp = true);"
                                 "config.dns['nameserver-policy'].last = '4.4.4.4'"),
              R"(
dns:
  nameserver-policy:
    geosite:cn: 1.1.1.1
    +.a.example: 2.2.2.2
    '*': 3.3.3.3
    last: 4.4.4.4
more:
- password: 12345678901234567
  id: 18446744073709551615
  udp: true
- octal: 0123
  port: 09001
  real: 1.0
  spelled: 1_000
  infinite: .inf
  text: '0123'
  udp: true
)");
    // What moves keeps its value.
    EXPECT_THAT(with_script("config.more.reverse()"), testing::HasSubstr("octal: 83\n  port: 9001\n"));
    EXPECT_THAT(with_script("config.more.reverse()"),
                testing::HasSubstr("password: '12345678901234567'\n  id: '18446744073709551615'\n"));
    EXPECT_THAT(with_script("const {dns} = config; dns['nameserver-policy'] = "
                            "Object.fromEntries(Object.entries(dns['nameserver-policy']).reverse())"),
                testing::StartsWith("dns:\n  nameserver-policy:\n    '*': 3.3.3.3\n"));
}

TEST(Render, AFailedScriptChangesNothing) {
    RenderInputs inputs;
    inputs.profile.config = from_yaml("{a: 1}");
    inputs.profile.global_script = script_item("bad", "config.a = 2; console.log(1); throw 'no'");
    inputs.profile.profile_merge = merge_item("m", "{~: no JSON}");
    inputs.profile.profile_script = inputs.profile.global_script;
    auto result = render_config(std::move(inputs), Wait());
    EXPECT_EQ(result.config["a"], Value(1));
    EXPECT_THAT(
        result.item_logs,
        ElementsAre(Pair("bad", ElementsAre(ScriptLogEntry{"log", "1"},
                                            ScriptLogEntry{"exception", "Script execution failed: no"}))));
}

TEST(Render, AConfigurationWithoutJsonFormReachesNoScript) {
    RenderInputs inputs;
    inputs.profile.config = from_yaml("{dns: {~: 1}}");
    inputs.profile.profile_script = script_item("s", "config.b = 2");
    auto result = render_config(std::move(inputs), Wait());
    EXPECT_FALSE(result.config.contains("b"));
    EXPECT_THAT(result.item_logs["s"], ElementsAre(ScriptLogEntry{"exception", "key must be a string"}));
}

}  // namespace
}  // namespace tolmo
