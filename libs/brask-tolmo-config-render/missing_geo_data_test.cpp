#include "brask-tolmo-config-render/missing_geo_data.h"

#include <ctime>
#include <ranges>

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
- {name: Both, type: select, proxies: [N, DIRECT]}
- {name: Deep, type: select, proxies: [Nodes, Both]}
- {name: Home, type: select, proxies: [DIRECT, home]}
- {name: Ads, type: select, proxies: [REJECT, Home]}
- {name: Many, type: url-test, use: [x]}
- {name: Empty, type: select, proxies: [N], exclude-filter: N}
)";

// One rule a line. "local" stands for the rules that lead local addresses out, and "rest" for the stand-in group.
std::string without_geo_data(std::string_view section, std::string_view rules) {
    auto config = from_yaml(groups);
    List lines;
    for (auto const line : std::views::split(rules, '\n')) lines.append(std::string_view(line));
    config.set("rules", lines);
    config.set("sub-rules", from_yaml(section)["sub-rules"]);
    config.set("rule-providers", from_yaml(section)["rule-providers"]);
    (void)leave_out_geo_data(config, {geo_data::all.begin(), geo_data::all.end()});
    std::string kept;
    for (auto const& rule : *config["rules"].list()) {
        auto const text = rule.text()->view();
        if (text.contains("home.arpa")) continue;
        auto const is_rest = text.starts_with("MATCH,") && is_stand_in_group(text.substr(6));
        kept += fmt::format("\n{}", is_rest                                 ? "rest"
                                    : text == "GEOIP,LAN,DIRECT,no-resolve" ? "local"
                                                                            : text);
    }
    return kept;
}

TEST(MissingGeoData, SendNothingOutDirectlyThatANodeWasMeantFor) {
    struct Case {
        std::string_view name, rules, kept;
    };
    for (auto const& [name, rules, kept] : std::initializer_list<Case>{
             {"what can't use a node is just left out",
              "GEOSITE,cn,DIRECT\nGEOIP, CN "
              ",Home,no-resolve\ngeoip,lan,DIRECT\nSRC-IP-ASN,1,Ads\nDOMAIN,a,Both\n"
              "AND,((NETWORK,udp),(NOT,((geosite,x)))),REJECT\nDOMAIN-REGEX,(a,b),N\nMATCH,DIRECT",
              "\ngeoip,lan,DIRECT\nDOMAIN,a,Both\nDOMAIN-REGEX,(a,b),N\nMATCH,DIRECT"},
             {"behind the others, only what never connects directly stays",
              "DOMAIN,a,DIRECT\nGEOSITE,x,Both\nDOMAIN,b,DIRECT\nDOMAIN,c,Both\nDOMAIN,d,Deep\nDOMAIN,e,"
              "home\n"
              "DOMAIN,f,Many\nDOMAIN,g,Empty\nDOMAIN,h,GLOBAL\nDOMAIN,i,again\nDOMAIN,j,N\nDOMAIN,k,Nodes\n"
              "DOMAIN,l,REJECT\nMATCH,DIRECT",
              "\nDOMAIN,a,DIRECT\nDOMAIN,j,N\nDOMAIN,k,Nodes\nDOMAIN,l,REJECT\nlocal\nrest\nMATCH,REJECT"},
             {"without MATCH", "OR,((DOMAIN,a),(GEOIP,CN)),N", "\nlocal\nrest\nMATCH,REJECT"},
             {"with a safe one", "GEOIP,CN,GLOBAL\nMATCH,Nodes", "\nlocal\nMATCH,Nodes\nrest\nMATCH,REJECT"},
             {"by a node that applies all rules anew", "GEOIP,CN,again", "\nlocal\nrest\nMATCH,REJECT"},
             {"by nodes that only the core knows", "GEOIP,CN,Many", "\nlocal\nrest\nMATCH,REJECT"},
         })
        EXPECT_EQ(without_geo_data("{}", rules), kept) << name;
}

TEST(MissingGeoData, CostWholeRuleSetsAndSubRules) {
    constexpr std::string_view lists =
        "{rule-providers: {s: {payload: ['DOMAIN,a', 'GEOSITE,x']}, t: {payload: [b]}},"
        "sub-rules: {l: ['GEOSITE,x,N', 'DOMAIN,b,DIRECT']}}";
    EXPECT_EQ(
        without_geo_data(lists, "RULE-SET,t,DIRECT\nRULE-SET,s,DIRECT\nNOT,((RULE-SET,s)),N\nRULE-SET,t,N"),
        "\nRULE-SET,t,DIRECT\nRULE-SET,t,N\nlocal\nrest\nMATCH,REJECT");
    EXPECT_EQ(without_geo_data(lists, "DOMAIN,a,DIRECT\nSUB-RULE,(NETWORK,tcp),l\nMATCH,DIRECT"),
              "\nDOMAIN,a,DIRECT\nlocal\nrest\nMATCH,REJECT");
    // Ports may lead to such a list past the rules.
    auto config = from_yaml(fmt::format("{}sub-rules: {{l: ['GEOSITE,x,N', 'DOMAIN,b,DIRECT']}}", groups));
    (void)leave_out_geo_data(config, {geo_data::sites});
    EXPECT_TRUE(is_stand_in_group((*config["sub-rules"]["l"].list())[2].text()->view().substr(6)));
}

TEST(MissingGeoData, LeaveTheRestToAGroupThatHasNodesOnly) {
    auto config = from_yaml(
        "{proxies: [{name: N, type: ss}, {name: Until the geo data are there, type: ss}],"
        "rules: ['GEOIP,CN,N']}");
    (void)leave_out_geo_data(config, {geo_data::addresses});
    EXPECT_EQ(write_yaml(config["proxy-groups"]),
              write_yaml(*read_yaml("[{name: \"Until the geo data are there'\", type: fallback, hidden: true,"
                                    "include-all: true, exclude-type: direct|reject|dns|rematch}]")));
    auto without_nodes = from_yaml("{proxies: [], rules: ['GEOIP,CN,GLOBAL', 'MATCH,DIRECT']}");
    (void)leave_out_geo_data(without_nodes, {geo_data::addresses});
    EXPECT_EQ(without_nodes["rules"], Value(List::of("MATCH,DIRECT")));
}

TEST(MissingGeoData, NamesThatANodeWasMeantForAreAskedForThroughOne) {
    auto const expect = [](std::string_view before, std::string_view after) {
        auto config = from_yaml(fmt::format("{}dns: {}", groups, before));
        (void)leave_out_geo_data(config, {geo_data::sites});
        auto expected = std::string(after);
        for (auto at = expected.find("REST"); at != expected.npos; at = expected.find("REST"))
            expected.replace(at, 4, "Until the geo data are there");
        EXPECT_EQ(write_yaml(config["dns"]), same_yaml(expected)) << before;
    };
    expect("{nameserver: [1.1.1.1], nameserver-policy: {'geosite:cn': 2.2.2.2, a: 3.3.3.3}}",
           "{nameserver: [1.1.1.1], nameserver-policy: {a: 3.3.3.3}}");
    expect(
        "{nameserver: [1.1.1.1], nameserver-policy: {a: 4.4.4.4, 'a,geosite:x': ['tls://d#h3=true&Both', "
        "2.2.2.2],"
        "b: 3.3.3.3}, fallback: [5.5.5.5], fallback-filter: {geoip: false}}",
        "{nameserver: ['tls://d#REST&h3=true'], nameserver-policy: {a: 4.4.4.4}, fallback-filter: {geoip: "
        "false},"
        "proxy-server-nameserver: [1.1.1.1], proxy-server-nameserver-policy: {a: 4.4.4.4}}");
    expect(
        "{nameserver: [1.1.1.1], respect-rules: true, proxy-server-nameserver: [3.3.3.3],"
        "nameserver-policy: {'geosite:x': 2.2.2.2}}",
        "{nameserver: ['2.2.2.2#REST'], respect-rules: true, proxy-server-nameserver: [3.3.3.3],"
        "nameserver-policy: {}}");
    expect(
        "{nameserver: [1.1.1.1], fallback: ['2.2.2.2#N'], fallback-filter: {geoip: false, geosite: [gfw]}}",
        "{nameserver: ['2.2.2.2#REST'], fallback-filter: {geoip: false}, proxy-server-nameserver: [1.1.1.1],"
        "proxy-server-nameserver-policy: {}}");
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
    expect_without(
        {geo_data::addresses},
        {{"addresses", "dns: {fallback: [1.1.1.1], fallback-filter: {domain: [a], geosite: [x]}}",
          "dns: {fallback: [1.1.1.1], fallback-filter: {domain: [a], geosite: [x], geoip: false}}"},
         {"the other file", "{geodata-mode: true, rules: ['GEOIP,CN,a']}",
          "{geodata-mode: true, rules: ['GEOIP,CN,a']}"}});
}

// Such a profile would hold up the program, or end it, at each start anew.
TEST(MissingGeoData, TakeNoLongTimeAndNoDeepStackToLeaveOut) {
    constexpr int many = 50'000;
    auto const repeated = [](std::string_view text) {
        return fmt::format("{}", fmt::join(std::vector(many, text), ""));
    };
    List nested,
        rules = List::of("GEOSITE,x,0", fmt::format("{}GEOSITE,a{},0", repeated("NOT,(("), repeated("))")));
    Mapping policy;
    for (int i = 0; i < many; ++i) {
        nested.append(Mapping{{"name", fmt::format("{}", i)},
                              {"type", "fallback"},
                              {"hidden", true},
                              {"proxies", List::of(fmt::format("{}", i + 1))}});
        rules.append(fmt::format("DOMAIN,{},{}", i, i));
        policy.set(fmt::format("geosite:{}", i), "1.1.1.1#0");
    }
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
