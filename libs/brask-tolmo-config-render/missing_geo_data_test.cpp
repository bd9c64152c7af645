#include "brask-tolmo-config-render/missing_geo_data.h"

#include <ctime>
#include <ranges>

#include "base/white_space.h"
#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

void expect_without(std::initializer_list<std::string_view> missing, std::initializer_list<YamlCase> cases) {
    expect_yaml(cases, [&](Mapping& config) { (void)leave_out_geo_data(config, missing); });
}

constexpr std::string_view groups = R"(
proxies: [{name: N, type: ss}, {name: home, type: direct}, {name: again, type: rematch}]
proxy-groups:
- {name: Nodes, type: select, proxies: [Inner, N]}
- {name: Inner, type: url-test, proxies: [N, REJECT]}
- {name: Always, type: select, proxies: [N]}
- {name: Both, type: select, proxies: [N, DIRECT]}
- {name: Deep, type: select, proxies: [Nodes, Both]}
- {name: Home, type: select, proxies: [DIRECT, home]}
- {name: Ads, type: select, proxies: [REJECT, Home]}
- {name: Many, type: url-test, use: [x]}
- {name: Empty, type: select, proxies: [N], exclude-filter: N}
)";

// "rest" stands for the rules that end each list behind a lost rule that may lead to a node.
std::string without_geo_data(std::string_view rules, std::string_view lists = "{}") {
    auto config = from_yaml(groups);
    for (auto const& [name, value] : from_yaml(lists)) config.set(name, value);
    List lines;
    for (auto const line : std::views::split(rules, '|')) lines.append(trimmed(std::string_view(line)));
    config.set("rules", lines);
    (void)leave_out_geo_data(config, {geo_data::all.begin(), geo_data::all.end()});
    std::vector<std::string> kept;
    for (auto const& rule : *config["rules"].list()) {
        auto const text = rule.text()->view();
        if (text.ends_with("(GEOIP,LAN)),DIRECT"))
            kept.emplace_back("names");
        else
            kept.emplace_back(text == "MATCH,Until the geo data are there" ? "rest" : text);
    }
    return fmt::format("{}", fmt::join(kept, " | "));
}

TEST(MissingGeoData, SendNothingOutDirectlyThatANodeWasMeantFor) {
    struct Case {
        std::string_view name, rules, kept;
    };
    for (auto const& [name, rules, kept] : std::initializer_list<Case>{
             {"in place of what can't use a node, the own network is reached directly",
              "DOMAIN,a,Both | GEOSITE,cn,DIRECT | DOMAIN-REGEX,(a,b),N | MATCH,DIRECT",
              "DOMAIN,a,Both | GEOIP,LAN,DIRECT,no-resolve | names | DOMAIN-REGEX,(a,b),N | MATCH,DIRECT"},
             {"but not in place of what is refused", "GEOSITE,ads,REJECT | IP-CIDR,10.0.0.0/8,N",
              "IP-CIDR,10.0.0.0/8,N"},
             {"no rule behind the others is reached", "DOMAIN,a,DIRECT | GEOSITE,x,Both | DOMAIN,b,DIRECT",
              "DOMAIN,a,DIRECT | GEOIP,LAN,DIRECT,no-resolve | names | rest | MATCH,REJECT"},
             {"in a condition", "OR,((DOMAIN,a),(NOT,(( geoip, CN )))),N",
              "GEOIP,LAN,DIRECT,no-resolve | names | rest | MATCH,REJECT"},
             {"by a node that applies all rules anew", "GEOIP,CN,again,no-resolve",
              "GEOIP,LAN,DIRECT,no-resolve | names | rest | MATCH,REJECT"},
             {"by nodes that only the core knows", "GEOSITE,x,Many",
              "GEOIP,LAN,DIRECT,no-resolve | names | rest | MATCH,REJECT"},
             {"the rules behind one that looks up all names rely on that",
              "SRC-IP-ASN,1,Ads | IP-ASN,1,DIRECT | IP-CIDR,1.0.0.0/8,N,no-resolve | geoip,lan,DIRECT",
              "GEOIP,LAN,DIRECT,no-resolve | names | GEOIP,LAN,DIRECT | names | "
              "IP-CIDR,1.0.0.0/8,N,no-resolve | geoip,lan,DIRECT"},
         })
        EXPECT_EQ(without_geo_data(rules), kept) << name;
}

TEST(MissingGeoData, CostWholeRuleSetsAndSubRules) {
    constexpr std::string_view lists =
        "{rule-providers: {s: {payload: ['DOMAIN,a', 'GEOSITE,x']}, private: {payload: ['GEOIP,CN']}, t: "
        "{payload: [b]}},"
        "sub-rules: {l: ['GEOSITE,x,N', 'DOMAIN,b,DIRECT']}}";
    constexpr std::string_view end = "GEOIP,LAN,DIRECT,no-resolve | names | rest | MATCH,REJECT";
    EXPECT_EQ(without_geo_data("RULE-SET,private,DIRECT | RULE-SET,t,N | NOT,((RULE-SET,s)),N", lists),
              fmt::format("GEOIP,LAN,DIRECT,no-resolve | names | RULE-SET,t,N | {}", end));
    EXPECT_EQ(without_geo_data("DOMAIN,a,DIRECT | SUB-RULE,(NETWORK,tcp),l | MATCH,DIRECT", lists),
              fmt::format("DOMAIN,a,DIRECT | {}", end));
    EXPECT_EQ(without_geo_data("RULE-SET,s (2),N", "{rule-providers: {s (2): {payload: ['GEOSITE,x']}}}"),
              end);
    EXPECT_EQ(without_geo_data("SUB-RULE,(GEOSITE,x),m", "{sub-rules: {m: ['MATCH,N']}}"), end);
    // What a downloaded list still finds is right, but others may be missing there.
    auto downloaded =
        from_yaml(fmt::format("{}rules: ['RULE-SET,d,DIRECT', 'RULE-SET,e,N', 'MATCH,DIRECT']", groups));
    EXPECT_EQ(
        leave_out_geo_data(downloaded, {geo_data::networks}, {{"d", {"ASN.mmdb"}}, {"e", {"ASN.mmdb"}}}),
        std::set<std::string>{"ASN.mmdb"});
    auto const& rules = *downloaded["rules"].list();
    EXPECT_EQ(rules[2], "RULE-SET,d,DIRECT");
    EXPECT_EQ(rules[5], "MATCH,Until the geo data are there");
    // Ports may lead to such a list past the rules.
    auto config = from_yaml(fmt::format("{}sub-rules: {{l: ['GEOSITE,x,N', 'DOMAIN,b,DIRECT']}}", groups));
    (void)leave_out_geo_data(config, {geo_data::sites});
    EXPECT_EQ((*config["sub-rules"]["l"].list())[2], Value("MATCH,Until the geo data are there"));
}

TEST(MissingGeoData, LeaveTheRestToAGroupThatCannotConnectDirectly) {
    auto config =
        from_yaml(fmt::format("{}- {{name: Until the geo data are there, type: select, proxies: [DIRECT]}}\n"
                              "rules: ['GEOIP,CN,N']",
                              groups));
    (void)leave_out_geo_data(config, {geo_data::addresses});
    auto const& all = *config["proxy-groups"].list();
    EXPECT_EQ(all[all.size() - 1],
              Value(from_yaml(
                  "{name: \"Until the geo data are there'\", type: select, hidden: true,"
                  "proxies: [N, Always], include-all: true, exclude-type: direct|reject|dns|rematch}")));
    auto without_nodes = from_yaml("{proxies: [], rules: ['GEOIP,CN,GLOBAL,no-resolve', 'MATCH,DIRECT']}");
    (void)leave_out_geo_data(without_nodes, {geo_data::addresses});
    EXPECT_EQ((*without_nodes["rules"].list())[2], Value("MATCH,DIRECT"));
}

TEST(MissingGeoData, AskNoServerDirectlyForNamesThatANodeWasMeantFor) {
    auto const without_sites = [](std::string_view dns) {
        auto config = from_yaml(fmt::format("{}dns: {{nameserver: [1.1.1.1], {}}}", groups, dns));
        (void)leave_out_geo_data(config, {geo_data::sites});
        return config["dns"];
    };
    auto dns = without_sites("nameserver-policy: {'geosite:private': 3.3.3.3, a: 4.4.4.4}");
    EXPECT_EQ(dns["nameserver"], Value(List::of("1.1.1.1")));
    EXPECT_EQ(dns["nameserver-policy"],
              Value(from_yaml("{'*,+.lan,+.local,+.home.arpa,+.internal': 3.3.3.3, a: 4.4.4.4}")));

    dns = without_sites(
        "nameserver-policy: {a: 4.4.4.4, 'b,geosite:x': 2.2.2.2, d: 10.0.0.1}, fallback: [5.5.5.5]");
    auto const through_node = Value(List::of("https://1.1.1.1/dns-query#Until the geo data are there",
                                             "https://8.8.8.8/dns-query#Until the geo data are there"));
    EXPECT_EQ(dns["nameserver"], through_node);
    EXPECT_TRUE(dns["fallback"].is_null());
    EXPECT_EQ(dns["nameserver-policy"],
              Value(from_yaml("{'*,+.lan,+.local,+.home.arpa,+.internal': [1.1.1.1], d: 10.0.0.1}")));
    EXPECT_EQ(dns["proxy-server-nameserver"], Value(List::of("1.1.1.1"))) << "nodes are needed first";
    EXPECT_EQ(dns["proxy-server-nameserver-policy"], Value(from_yaml("{a: 4.4.4.4, d: 10.0.0.1}")));
    EXPECT_EQ(dns["direct-nameserver"], Value(List::of("1.1.1.1")));
    EXPECT_EQ(without_sites("nameserver-policy: {'geosite:cn,private': 2.2.2.2}")["nameserver"],
              through_node);
    EXPECT_EQ(without_sites("fallback: [2.2.2.2], fallback-filter: {geosite: [gfw]}")["nameserver"],
              through_node);
}

TEST(MissingGeoData, CostTheirSettingsAlone) {
    expect_without(
        {geo_data::sites},
        {
            {"sites",
             "{dns: {fake-ip-filter: ['geosite:cn', a], fallback: [1.1.1.1]}, sniffer: {skip-domain: "
             "['geosite:cn', b], skip-dst-address: ['geoip:cn']}, rules: ['GEOIP,CN,a']}",
             "{dns: {fake-ip-filter: [a], fallback: [1.1.1.1]}, sniffer: {skip-domain: "
             "[b],"
             " skip-dst-address: ['geoip:cn']}, rules: ['GEOIP,CN,a']}"},
            {"names that get fake addresses",
             "dns: {fake-ip-filter-mode: whitelist, fake-ip-filter: ['geosite:x']}",
             "dns: {fake-ip-filter-mode: blacklist, fake-ip-filter: []}"},
            {"nothing", "{geodata-mode: true, rules: [5]}", "{geodata-mode: true, rules: [5]}"},
        });
    expect_without({geo_data::addresses},
                   {{"addresses", "dns: {fallback: [1.1.1.1], fallback-filter: {domain: [a], geosite: [x]}}",
                     "dns: {fallback-filter: {domain: [a], geosite: [x]}}"},
                    {"the other file", "{geodata-mode: true, rules: ['GEOIP,CN,a']}",
                     "{geodata-mode: true, rules: ['GEOIP,CN,a']}"}});
}

// Such a profile would hold up the program, or end it, at each start anew.
TEST(MissingGeoData, TakeNoLongTimeAndNoDeepStackToLeaveOut) {
    constexpr int many = 50'000;
    auto const repeated = [](std::string_view text) {
        return fmt::format("{}", fmt::join(std::vector(many, text), ""));
    };
    List nested, rules = List::of("GEOSITE,x,DIRECT",
                                  fmt::format("{}GEOSITE,a{},DIRECT", repeated("NOT,(("), repeated("))")));
    Mapping policy;
    for (int i = 0; i < many; ++i) {
        nested.append(Mapping{{"name", fmt::format("{}", i)},
                              {"type", "fallback"},
                              {"hidden", true},
                              {"proxies", List::of(fmt::format("{}", i + 1))}});
        rules.append(fmt::format("DOMAIN,{},{}", i, i));
        policy.set(fmt::format("geosite:{}", i), "1.1.1.1#0");
    }
    rules.append("GEOSITE,x,0");
    Mapping config{{"proxies", List::of(Mapping{{"name", fmt::format("{}", many)}, {"type", "ss"}})},
                   {"proxy-groups", nested},
                   {"rules", rules},
                   {"dns", Mapping{{"nameserver-policy", policy}}}};
    auto const begun = std::clock();
    EXPECT_EQ(leave_out_geo_data(config, {geo_data::sites}).size(), 1u);
    EXPECT_LT(std::clock() - begun, 5 * CLOCKS_PER_SEC);
    EXPECT_EQ(config["rules"].list()->size(), std::size_t(many) + 8);
}

}  // namespace
}  // namespace tolmo
