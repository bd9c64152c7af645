#include "brask-tolmo-config-render/missing_geo_data.h"

#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

void expect_without(std::initializer_list<std::string_view> missing, std::initializer_list<YamlCase> cases) {
    expect_yaml(cases, [&](Mapping& config) {
        (void)leave_out_geo_data(config, missing, [](auto) { return std::nullopt; });
    });
}

void expect_rules(std::initializer_list<YamlCase> cases) {
    constexpr std::string_view groups =
        "{proxies: [{name: N}, {name: M}, {name: home, type: direct}], proxy-groups: ["
        "{name: P, type: select, proxies: [N, DIRECT]}, {name: Home, type: select, proxies: [DIRECT, N]},"
        "{name: Ads, type: select, proxies: [REJECT, DIRECT]}, {name: Auto, type: url-test, use: [x]}],";
    for (auto const& [name, before, after] : cases) {
        auto const whole = [&](auto text) { return fmt::format("{} {}}}", groups, text); };
        auto config = from_yaml(whole(before));
        (void)leave_out_geo_data(config, {geo_data::all.begin(), geo_data::all.end()},
                                 [](auto) { return std::nullopt; });
        EXPECT_EQ(write_yaml(config), same_yaml(whole(after))) << name;
    }
}

TEST(MissingGeoData, CostTheirRulesAlone) {
    expect_rules({
        {"what went directly goes on to the later rules",
         "rules: ['GEOSITE,cn,DIRECT', 'GEOIP, CN ,Home,no-resolve', 'geoip,lan,DIRECT', 'SRC-IP-ASN,1,Ads',"
         " 'DOMAIN,a,DIRECT', 'MATCH,P']",
         "rules: ['geoip,lan,DIRECT', 'DOMAIN,a,DIRECT', 'MATCH,P']"},
        {"AND, OR and NOT keep what is known of them",
         "rules: ['OR,((DOMAIN,a),(GEOSITE,cn)),DIRECT', 'AND,((DOMAIN,a),(GEOSITE,cn)),DIRECT',"
         " 'NOT,((GEOSITE,cn)),DIRECT', 'NOT,((AND,((DOMAIN,a),(GEOSITE,cn)))),DIRECT',"
         " 'NOT,((OR,((DOMAIN,a),(GEOSITE,cn)))),DIRECT', 'DOMAIN-REGEX,(a,b),P']",
         "rules: ['OR,((DOMAIN,a)),DIRECT', 'NOT,((AND,((DOMAIN,a)))),DIRECT', 'DOMAIN-REGEX,(a,b),P']"},
        {"the outer parentheses may be missing",
         "rules: ['OR,(DOMAIN,a),(GEOSITE,cn),DIRECT', 'AND,(DOMAIN,a),(NETWORK,tcp),P']",
         "rules: ['OR,((DOMAIN,a)),DIRECT', 'AND,(DOMAIN,a),(NETWORK,tcp),P']"},
        {"rule sets",
         "rule-providers: {s: {type: inline, payload: ['GEOSITE,cn', 'DOMAIN,a']}},"
         "rules: ['RULE-SET,s,DIRECT', 'NOT,((RULE-SET,s)),DIRECT']",
         "rule-providers: {s: {type: inline, payload: ['DOMAIN,a']}}, rules: ['RULE-SET,s,DIRECT']"},
    });
}

TEST(MissingGeoData, SendNothingOutDirectlyThatANodeWasMeantFor) {
    expect_rules({
        {"only the own network stays direct",
         "rules: ['DOMAIN,a,DIRECT', 'GEOSITE,ads,Ads', 'GEOSITE,x,P', 'GEOSITE,y,M', 'DOMAIN,b,Home',"
         " 'IP-CIDR,1.0.0.0/8,home,no-resolve', 'DOMAIN,c,REJECT', 'MATCH,DIRECT']",
         "rules: ['DOMAIN,a,DIRECT', 'AND,((DOMAIN,b),(GEOIP,LAN)),Home', 'DOMAIN,b,P',"
         " 'AND,((IP-CIDR,1.0.0.0/8,no-resolve),(GEOIP,LAN)),home', 'IP-CIDR,1.0.0.0/8,P,no-resolve',"
         " 'DOMAIN,c,REJECT', 'GEOIP,LAN,DIRECT,no-resolve', 'MATCH,P']"},
        {"a sub-rule's lost rule counts after it",
         "sub-rules: {s: ['GEOSITE,x,Auto']}, rules: ['DOMAIN,a,DIRECT', 'SUB-RULE,(NETWORK,tcp),s',"
         " 'MATCH,DIRECT']",
         "sub-rules: {s: []}, rules: ['DOMAIN,a,DIRECT', 'SUB-RULE,(NETWORK,tcp),s',"
         " 'GEOIP,LAN,DIRECT,no-resolve', 'MATCH,Auto']"},
        {"and one before it counts there",
         "sub-rules: {s: ['MATCH,DIRECT']}, rules: ['NOT,((GEOIP,CN)),N', 'SUB-RULE,(NETWORK,tcp),s']",
         "sub-rules: {s: ['GEOIP,LAN,DIRECT,no-resolve', 'MATCH,N']}, rules: ['SUB-RULE,(NETWORK,tcp),s']"},
        {"a lost sub-rule",
         "sub-rules: {s: ['DOMAIN,a,DIRECT', 'MATCH,M']}, rules: ['SUB-RULE,(GEOIP,CN),s', 'MATCH,DIRECT']",
         "sub-rules: {s: ['AND,((DOMAIN,a),(GEOIP,LAN)),DIRECT', 'DOMAIN,a,M', 'MATCH,M']},"
         "rules: ['GEOIP,LAN,DIRECT,no-resolve', 'MATCH,M']"},
        {"names",
         "dns: {nameserver: [1.1.1.1], nameserver-policy: {'geosite:cn': 2.2.2.2, 'a,geosite:x': "
         "['tls://d#N'], b: 3.3.3.3}}",
         "dns: {nameserver: ['tls://d#N'], nameserver-policy: {b: 3.3.3.3}, proxy-server-nameserver: "
         "[1.1.1.1]}"},
    });
}

TEST(MissingGeoData, LeaveWhatAGroupChoosesToItsNodes) {
    constexpr std::string_view groups =
        "{proxies: [{name: N}, {name: 5}], proxy-groups: [{name: Safe, type: fallback, proxies: [N, DIRECT]},"
        "{name: Own, type: select, proxies: [DIRECT], use: [p]},"
        "{name: All, type: select, proxies: [DIRECT], include-all: 1}, {name: Number, type: fallback, "
        "proxies: [5, DIRECT]}], rules: [";
    for (std::string_view const lost : {"Safe", "Own", "All", "Number"}) {
        auto config = from_yaml(fmt::format("{}'GEOSITE,x,{}', 'MATCH,DIRECT']}}", groups, lost));
        (void)leave_out_geo_data(config, {geo_data::sites}, [](auto) { return "node of a provider"; });
        EXPECT_EQ(write_yaml(config["rules"]),
                  write_yaml(List::of("GEOIP,LAN,DIRECT,no-resolve", fmt::format("MATCH,{}", lost))));
    }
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

// It would end the program, and again at each start.
TEST(MissingGeoData, OverflowNoStackWhereAProfileNestsWithoutEnd) {
    auto const repeated = [](std::string_view text) {
        return fmt::format("{}", fmt::join(std::vector(50'000, text), ""));
    };
    List groups;
    for (int i = 0; i < 50'000; ++i)
        groups.append(Mapping{{"name", fmt::format("{}", i)},
                              {"type", "fallback"},
                              {"proxies", List::of(fmt::format("{}", i + 1))}});
    Mapping config{{"proxy-groups", groups},
                   {"rules", List::of("GEOSITE,x,0",
                                      fmt::format("{}DOMAIN,a{},0", repeated("NOT,(("), repeated("))")))}};
    EXPECT_EQ(leave_out_geo_data(config, {geo_data::sites}, [](auto) { return std::nullopt; }).size(), 1u);
    EXPECT_EQ(config["rules"], Value(List()));
}

}  // namespace
}  // namespace tolmo
