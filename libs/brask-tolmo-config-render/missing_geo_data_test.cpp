#include "brask-tolmo-config-render/missing_geo_data.h"

#include <ctime>
#include <ranges>

#include "base/white_space.h"
#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

// What it has left needs nothing more. GeoDataDownload relies on that: it would build the configuration again and again.
void leave_out(Mapping& config, std::set<std::string_view> const& missing) {
    (void)leave_out_geo_data(config, missing);
    auto again = config;
    (void)leave_out_geo_data(again, missing);
    EXPECT_EQ(again, config);
}

void expect_without(std::initializer_list<std::string_view> missing, std::initializer_list<YamlCase> cases) {
    expect_yaml(cases, [&](Mapping& config) { leave_out(config, missing); });
}

constexpr std::string_view groups = R"(
proxies: [{name: N, type: ss}, {name: home, type: direct}, {name: again, type: rematch}]
proxy-groups:
- {name: Nodes, type: select, proxies: [Inner, N]}
- {name: Inner, type: url-test, proxies: [N, REJECT]}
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
    leave_out(config, {geo_data::all.begin(), geo_data::all.end()});
    std::vector<std::string> kept;
    for (auto const& rule : *config["rules"].list()) {
        auto const text = rule.text()->view();
        if (text.ends_with("(GEOIP,LAN)),DIRECT"))
            kept.emplace_back("names");
        else if (text.starts_with("OR,((DOMAIN-REGEX,^[^.]+$),"))
            kept.push_back(fmt::format("private{}", text.substr(text.rfind(','))));
        else
            kept.emplace_back(text == "MATCH,Until the geo data are there" ? "rest" : text);
    }
    return fmt::format("{}", fmt::join(kept, " | "));
}

constexpr std::string_view end = "GEOIP,LAN,DIRECT,no-resolve | names | rest | MATCH,REJECT";

TEST(MissingGeoData, SendNothingOutDirectlyThatANodeWasMeantFor) {
    struct Case {
        std::string_view name, rules, kept;
    };
    for (auto const& [name, rules, kept] : std::initializer_list<Case>{
             {"no rule counts behind a lost one", "DOMAIN,a,DIRECT | GEOSITE,x,Both | DOMAIN,b,DIRECT",
              "DOMAIN,a,DIRECT | {}"},
             {"but behind those that use no node",
              "GEOSITE,Private,REJECT | geosite,ads,REJECT-DROP | DOMAIN-REGEX,(a,b),N | MATCH,DIRECT",
              "private,REJECT | DOMAIN-REGEX,(a,b),N | MATCH,DIRECT"},
             {"a group may be called so", "GEOSITE,x,REJECT or N | MATCH,DIRECT", "{}"},
             {"some have addresses looked up, which others rely on",
              "GEOIP,private,DIRECT,no-resolve | IP-ASN,1,DIRECT | IP-CIDR,1.0.0.0/8,N,no-resolve",
              "GEOIP,LAN,DIRECT,no-resolve | IP-CIDR,0.0.0.0/32,DIRECT | IP-CIDR,1.0.0.0/8,N,no-resolve"},
             {"or are about who connects", "GEOIP,CN,DIRECT,src | MATCH,N", "{}"},
             {"in a condition", "OR,((DOMAIN,a),(NOT,(( geoip, CN )))),DIRECT", "{}"},
             {"a target that doesn't exist", "SRC-IP-ASN,1,nothing", "{}"},
             {"nothing is lost", "geoip, lan ,DIRECT | IP-CIDR6,::1/128,DIRECT",
              "geoip, lan ,DIRECT | IP-CIDR6,::1/128,DIRECT"},
         })
        EXPECT_EQ(without_geo_data(rules), fmt::format(fmt::runtime(kept), end)) << name;
}

TEST(MissingGeoData, CostWholeRuleSetsAndSubRules) {
    constexpr std::string_view lists =
        "{rule-providers: {s (2): {payload: ['DOMAIN,a', 'GEOSITE,x']}, t: {payload: [b]},"
        "outer: {payload: ['AND,((NETWORK,tcp),(RULE-SET,s (2)))']}},"
        "sub-rules: {l: ['GEOSITE,x,N', 'DOMAIN,b,DIRECT']}}";
    EXPECT_EQ(without_geo_data("RULE-SET,t,N | NOT,((RULE-SET,s (2))),N", lists),
              fmt::format("RULE-SET,t,N | {}", end));
    EXPECT_EQ(without_geo_data("RULE-SET,outer,N", lists), end);
    EXPECT_EQ(without_geo_data("SUB-RULE,(DOMAIN,a),l | MATCH,DIRECT", lists), end)
        << "for UDP, the core would go on behind it if the node carries none";
    auto config =
        from_yaml(fmt::format("{}rules: ['RULE-SET,d,DIRECT']\n"
                              "sub-rules: {{l: ['GEOSITE,x,N', 'DOMAIN,b,DIRECT']}}",
                              groups));
    EXPECT_EQ(leave_out_geo_data(config, {geo_data::sites}, {{"d", {"ASN.mmdb"}}}),
              (std::set<std::string>{"ASN.mmdb", "GeoSite.dat"}));
    for (auto const& rules : {config["rules"], config["sub-rules"]["l"]})
        EXPECT_EQ((*rules.list())[2], Value("MATCH,Until the geo data are there"));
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
                  "{name: \"Until the geo data are there'\", type: url-test, hidden: true, include-all: true,"
                  "exclude-type: direct|reject|dns|rematch, url: 'http://www.gstatic.com/generate_204',"
                  "interval: 300}")));
    auto without_nodes = from_yaml("{proxies: [], rules: ['GEOIP,CN,GLOBAL,no-resolve', 'MATCH,DIRECT']}");
    (void)leave_out_geo_data(without_nodes, {geo_data::addresses});
    EXPECT_EQ(without_nodes["rules"], Value(List::of("MATCH,DIRECT")));
}

TEST(MissingGeoData, AskNoServerDirectlyForNamesThatANodeWasMeantFor) {
    auto const without_sites = [](std::string_view dns) {
        auto config = from_yaml(fmt::format("{}dns: {{{}}}", groups, dns));
        (void)leave_out_geo_data(config, {geo_data::sites});
        return config["dns"];
    };
    auto const through_node = Value(List::of("https://1.1.1.1/dns-query#Until the geo data are there",
                                             "https://8.8.8.8/dns-query#Until the geo data are there"));
    auto dns = without_sites(
        "nameserver: [1.1.1.1], nameserver-policy: {a: 4.4.4.4, 'b,geosite:x': 2.2.2.2, d: [5.5.5.5,"
        "'udp://10.0.0.1:53']}, fallback: [5.5.5.5], proxy-server-nameserver: []");
    EXPECT_EQ(dns["nameserver"], through_node);
    EXPECT_TRUE(dns["fallback"].is_null());
    EXPECT_EQ(dns["nameserver-policy"],
              Value(from_yaml("{'*,+.lan,+.local,+.home.arpa,+.internal': [1.1.1.1],"
                              "d: ['udp://10.0.0.1:53']}")));
    EXPECT_EQ(dns["proxy-server-nameserver"], Value(List::of("1.1.1.1"))) << "nodes are needed first";
    EXPECT_EQ(dns["proxy-server-nameserver-policy"],
              Value(from_yaml("{a: 4.4.4.4, d: [5.5.5.5, 'udp://10.0.0.1:53']}")));
    EXPECT_EQ(dns["direct-nameserver"], Value(List::of("1.1.1.1")));

    for (auto const key : {"nameserver-policy: {'geosite:private': system}",
                           "nameserver-policy: {'geosite:x': 1.1.1.1}, direct-nameserver: [system]"}) {
        dns = without_sites(key);
        EXPECT_EQ(dns["nameserver-policy"],
                  Value(from_yaml("{'*,+.lan,+.local,+.home.arpa,+.internal': [system]}")));
    }
    EXPECT_EQ(dns["proxy-server-nameserver"].list()->size(), 2u) << "those of the core";
    EXPECT_EQ(without_sites("fallback: [2.2.2.2], fallback-filter: {geosite: [gfw]}")["nameserver"],
              through_node);
    EXPECT_EQ(without_sites("fake-ip-filter-mode: whitelist, fake-ip-filter: ['geosite:x']")["nameserver"],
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
    List nested, rules;
    Mapping policy;
    for (int i = 0; i < many; ++i) {
        nested.append(Mapping{{"name", fmt::format("{}", i)},
                              {"type", "fallback"},
                              {"hidden", true},
                              {"proxies", List::of(fmt::format("{}", i + 1))}});
        rules.append(fmt::format("DOMAIN,{},{}", i, i));
        policy.set(fmt::format("geosite:{}", i), "1.1.1.1#0");
    }
    rules.append(fmt::format("{}GEOSITE,a{},0", repeated("NOT,(("), repeated("))")));
    Mapping config{{"proxies", List::of(Mapping{{"name", fmt::format("{}", many)}, {"type", "ss"}})},
                   {"proxy-groups", nested},
                   {"rules", rules},
                   {"dns", Mapping{{"nameserver-policy", policy}}}};
    auto const begun = std::clock();
    EXPECT_EQ(leave_out_geo_data(config, {geo_data::sites}).size(), 1u);
    EXPECT_LT(std::clock() - begun, 5 * CLOCKS_PER_SEC);
    EXPECT_EQ(config["rules"].list()->size(), std::size_t(many) + 4);
}

}  // namespace
}  // namespace tolmo
