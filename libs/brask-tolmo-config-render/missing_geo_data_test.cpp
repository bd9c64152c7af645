/*
 * Runs leave_out_geo_data() on small profiles in YAML, with certain data files named as missing,
 * and compares the rules, groups and settings for names that are left. Tests of rules go mainly
 * through without_geo_data(), which gives the remaining list as one line of text. It and several
 * other tests call leave_out(), which runs the function a second time on its own result. The cases
 * build on each other's ground: first single rules, then rule sets and sub-rules, the added group,
 * "dns" and "sniffer", and at last the time for a huge profile.
 */
#include "brask-tolmo-config-render/missing_geo_data.h"

#include <ctime>
#include <ranges>

#include <fmt/ranges.h>

#include "base/replace_all.h"
#include "base/white_space.h"
#include "data/json.h"
#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

// What it has left needs nothing more. GeoDataDownload relies on that: it would build the configuration again and again.
void leave_out(Mapping& config, std::set<std::string_view> const& missing,
               ListsWithoutGeoData const& lists = {}) {
    (void)leave_out_geo_data(config, missing, lists);
    // The second call gets no `lists`: the files given there are returned as needed even if no
    // rule names their sets any more.
    auto again = config;
    (void)leave_out_geo_data(again, missing, {});
    // If a lost name or rule were still there, the second run would cut again, for example at a
    // rule behind the first end.
    EXPECT_EQ(again, config);
}

// The text ends within the list of groups, so a test can go on either with another "- {…}" or with
// a new key at the top level. N makes it a profile with nodes; without one, lost rules are only
// dropped and no list is ended.
constexpr std::string_view groups = R"(
proxies: [{name: N, type: ss}]
proxy-groups:
- {name: Both, type: select, proxies: [N, DIRECT]}
)";

// "local" stands for the rule that connects the local network directly, "rest" for those that end a list behind a lost rule.
std::string without_geo_data(std::string_view rules, ListsWithoutGeoData const& lists = {}) {
    // The lost rule in `l` makes each SUB-RULE in the tested list lost. It also means that a file
    // is needed in every case, so the reduced configuration is taken over even where the tested
    // rules lose nothing.
    auto config = from_yaml(fmt::format("{}sub-rules: {{l: ['GEOSITE,x,N', 'DOMAIN,b,DIRECT']}}", groups));
    List lines;
    for (auto const line : std::views::split(rules, '|')) lines.append(trimmed(std::string_view(line)));
    config.set("rules", lines);
    leave_out(config, {geo_data::all.begin(), geo_data::all.end()}, lists);
    std::vector<std::string_view> kept;
    // The local rule can come from two places: instead of a lost "private" rule, or at the end of
    // a cut list. Only with the target DIRECT does it become "local"; with another one, it would
    // show in full.
    for (auto const& rule : *config["rules"].list())
        kept.push_back(rule.text()->view().contains("GEOIP,LAN)),DIRECT") ? "local" : rule.text()->view());
    // Both lines are replaced as one, so a case fails if either is missing or if REJECT comes
    // first.
    return replace_all(fmt::format("{}", fmt::join(kept, " | ")),
                       "MATCH,Until the geo data are there | MATCH,REJECT", "rest");
}

TEST(MissingGeoData, SendNothingOutDirectlyThatANodeWasMeantFor) {
    struct Case {
        std::string_view name, rules, kept;
    };
    // In the first case, "GEOSITE,x,Both" is lost and its target isn't DIRECT or a REJECT, so the
    // list ends there: "DOMAIN,b,DIRECT" goes, and three rules follow "DOMAIN,a,DIRECT".
    // "GEOSITE,Private,DIRECT" can be passed over, so "MATCH,N" stays, and the local rule takes
    // its place. Targets are compared whole, so the group "REJECT or N" doesn't count as REJECT.
    for (auto const& [name, rules, kept] : std::initializer_list<Case>{
             {"no rule counts behind a lost one", "DOMAIN,a,DIRECT | GEOSITE,x,Both | DOMAIN,b,DIRECT",
              "DOMAIN,a,DIRECT | local | rest"},
             {"but behind those that use no node",
              "GEOSITE,cn,DIRECT | geosite,ads,REJECT-DROP | DOMAIN-REGEX,(a,b),N | MATCH,DIRECT",
              "DOMAIN-REGEX,(a,b),N | MATCH,DIRECT"},
             {"devices are to be reached by name", "GEOSITE,Private,DIRECT | MATCH,N", "local | MATCH,N"},
             {"a group may be called so", "GEOSITE,x,REJECT or N | MATCH,DIRECT", "local | rest"},
             {"some have addresses looked up, which others rely on",
              "IP-ASN,1,DIRECT | IP-CIDR,1.0.0.0/8,N,no-resolve | MATCH,DIRECT", "local | rest"},
             {"in a condition", "OR,((DOMAIN,a),(NOT,(( geoip, CN )))),DIRECT", "local | rest"},
             {"other conditions and groups can have their names",
              "domain-keyword,geosite,N | OR,((DOMAIN-KEYWORD,geoip),(DOMAIN,a)),DIRECT | "
              "IP-CIDR,1.0.0.0/8,GeoIP,no-resolve",
              "domain-keyword,geosite,N | OR,((DOMAIN-KEYWORD,geoip),(DOMAIN,a)),DIRECT | "
              "IP-CIDR,1.0.0.0/8,GeoIP,no-resolve"},
             {"a target that doesn't exist", "SRC-IP-ASN,1,nothing", "local | rest"},
             {"nothing is lost", "geoip, lan ,DIRECT | IP-CIDR6,::1/128,DIRECT",
              "geoip, lan ,DIRECT | IP-CIDR6,::1/128,DIRECT"},
         })
        EXPECT_EQ(without_geo_data(rules), kept) << name;
}

TEST(MissingGeoData, CostWholeRuleSetsAndSubRules) {
    // The set's name has parentheses of its own, as conditions do, so the names in `lists` go
    // through as_condition_value() before they are compared with those in rules. The set `t` isn't
    // in `lists`, so its rule stays.
    EXPECT_EQ(without_geo_data("RULE-SET,t,N | NOT,((RULE-SET,s (2))),N", {{"s (2)", {"GeoSite.dat"}}}),
              "RULE-SET,t,N | local | rest");
    // The condition needs no geo data. The rule is lost because one list in "sub-rules" has a lost
    // rule, so the sub-rules must be looked through before "rules" is cut.
    EXPECT_EQ(without_geo_data("SUB-RULE,(DOMAIN,a),l | MATCH,DIRECT"), "local | rest")
        << "for UDP, the core would go on behind it if the node carries none";
    auto config =
        from_yaml(fmt::format("{}rules: ['RULE-SET,d,DIRECT']\n"
                              "rule-providers: {{d: {{payload: ['IP-ASN,1']}}, e: {{payload: [a]}}}}\n"
                              "sub-rules: {{l: ['GEOSITE,x,N', 'DOMAIN,b,DIRECT']}}",
                              groups));
    // "ASN.mmdb" isn't among the missing files of the call; it comes from `lists` alone.
    // "GeoSite.dat" is noted when the rule in `l` is asked about.
    EXPECT_EQ(leave_out_geo_data(config, {geo_data::sites}, {{"d", {"ASN.mmdb"}}}),
              (std::set<std::string>{"ASN.mmdb", "GeoSite.dat"}));
    // Both lists are cut at their first rule, so item 0 is the local rule and item 1 leads to the
    // group. "RULE-SET,d,DIRECT" ends its list in spite of its target, because only GEOSITE rules
    // are passed over.
    for (auto const& rules : {config["rules"], config["sub-rules"]["l"]})
        EXPECT_EQ((*rules.list())[1], Value("MATCH,Until the geo data are there"));
    // The set `d` keeps its entry and only its payload is emptied. `e` isn't in `lists`, so it
    // stays as it is.
    EXPECT_EQ(config["rule-providers"], from_yaml("{s: {d: {payload: []}, e: {payload: [a]}}}")["s"])
        << "the core would look for them at each start";
}

TEST(MissingGeoData, LeaveTheRestToAGroupThatCannotConnectDirectly) {
    // The profile already has a group of this name, which connects directly. It has to be removed
    // before the new one is appended, or there would be two, and the rules could lead to the old
    // one.
    auto config =
        from_yaml(fmt::format("{}- {{name: Until the geo data are there, type: select, proxies: [DIRECT]}}\n"
                              "rules: ['GEOIP,CN,N']",
                              groups));
    (void)leave_out_geo_data(config, {geo_data::addresses}, {});
    // "Both" keeps DIRECT, as groups of the profile aren't changed. "COMPATIBLE" comes first among
    // the last resorts here because the profile has no interface and no program on this machine.
    EXPECT_EQ(config["proxy-groups"],
              from_yaml("proxy-groups: [{name: Both, type: select, proxies: [N, DIRECT]},"
                        "{name: Until the geo data are there, type: fallback, hidden: true, proxies: [N],"
                        "include-all-providers: true,"
                        "exclude-type: '', url: 'http://www.gstatic.com/generate_204',"
                        "interval: 300, empty-fallback: COMPATIBLE}]")["proxy-groups"]);
    // Without nodes, nothing can be meant for one: the lost rule is dropped, "MATCH,DIRECT" behind
    // it stays, and no group is added.
    auto without_nodes = from_yaml("{proxies: [], rules: ['GEOIP,CN,GLOBAL', 'MATCH,DIRECT']}");
    (void)leave_out_geo_data(without_nodes, {geo_data::addresses}, {});
    EXPECT_EQ(without_nodes, from_yaml("{proxies: [], rules: ['MATCH,DIRECT']}"));
}

TEST(MissingGeoData, TakeProgramsAndInterfacesOfThisMachineOnlyWhereTheProfileHasNoOtherNodes) {
    std::string const vpn = "{name: VPN, type: direct, interface-name: wg0}",
                      program = "{name: Tor, type: socks5, server: 127.0.0.1}";
    struct Case {
        std::string nodes;
        std::string_view members, excluded, until_lists_load;
    };
    // In the first case, programs come before interfaces, so Tor is first although VPN stands
    // before it, and `eth` is left out. In the second, N is the only member, but Tor is still the
    // first last resort. In the third, the profile has a list, so VPN doesn't become a member and
    // is used only until the list has loaded.
    for (auto const& [nodes, members, excluded, until_lists_load] : std::initializer_list<Case>{
             {"proxies: [{name: eth, type: direct}, " + vpn + ", " + program + "]", "[Tor, VPN]", "", "Tor"},
             {"proxies: [" + program + ", {name: N, type: ss}]", "[N]", "", "Tor"},
             {"proxies: [" + vpn + "], proxy-providers: {list: {}}", "[]", "direct|reject|dns|rematch",
              "VPN"},
         }) {
        auto config = from_yaml(fmt::format("{{{}, rules: ['GEOSITE,x,N']}}", nodes));
        (void)leave_out_geo_data(config, {geo_data::sites}, {});
        // The profile has no groups of its own, so the added one is the first.
        auto const& group = (*config["proxy-groups"].list())[0].untagged();
        EXPECT_EQ(write_json(group["proxies"]),
                  write_json(from_yaml(fmt::format("{{m: {}}}", members))["m"]));
        // The nodes in "proxies" are sorted one by one, but those in lists only by this filter on
        // their type, so it is empty where there are no lists.
        EXPECT_EQ(group["exclude-type"], Value(excluded)) << nodes;
        EXPECT_EQ(group["empty-fallback"], Value(until_lists_load)) << nodes;
    }
}

TEST(MissingGeoData, HaveNodesAskForNames) {
    constexpr std::string_view through_node =
        "nameserver: ['https://1.1.1.1/dns-query#Until the geo data are there',"
        "'https://8.8.8.8/dns-query#Until the geo data are there']";
    struct Case {
        std::string_view name, dns, left;
    };
    for (auto const& [name, dns, left] : std::initializer_list<Case>{
             {"an entry that is left could be for a site that a lost one was about",
              "nameserver: ['1.1.1.1#h3=true'], fallback: [5.5.5.5], prefer-h3: true, nameserver-policy:"
              " {+.example: 4.4.4.4, 'a.example,geosite:x': '2.2.2.2#N', +.com: 192.168.1.1}",
              "NODE, nameserver-policy: {LOCAL: ['1.1.1.1#h3=true', system], +.example: 4.4.4.4},"
              "proxy-server-nameserver: ['1.1.1.1#h3=true'],"
              "proxy-server-nameserver-policy: {+.example: 4.4.4.4, +.com: 192.168.1.1},"
              "direct-nameserver: ['1.1.1.1#h3=true'], direct-nameserver-follow-policy: true"},
             {"the rules may lead to a node",
              "respect-rules: yes, nameserver: [8.8.8.8], proxy-server-nameserver: [2.2.2.2],"
              "nameserver-policy: {'geosite:!cn': 1.1.1.1}",
              "respect-rules: yes, NODE, proxy-server-nameserver: [2.2.2.2], nameserver-policy: {LOCAL: "
              "[2.2.2.2, system]}, direct-nameserver: [2.2.2.2], direct-nameserver-follow-policy: true"},
             {"second servers, and no first ones",
              "direct-nameserver: [3.3.3.3], proxy-server-nameserver: [4.4.4.4], fallback: [2.2.2.2],"
              "fallback-filter: {geosite: [x]}",
              "direct-nameserver: [3.3.3.3], proxy-server-nameserver: [4.4.4.4], fallback-filter: {geosite: "
              "[x]}, nameserver-policy: {LOCAL: ['https://doh.pub/dns-query', 'tls://223.5.5.5:853', "
              "system]}, NODE"},
             {"which names get true addresses",
              "nameserver: [1.1.1.1], direct-nameserver: [1.1.1.1], proxy-server-nameserver: [1.1.1.1],"
              "fake-ip-filter-mode: whitelist, fake-ip-filter: ['geosite:x', a]",
              "nameserver: [1.1.1.1], direct-nameserver: [1.1.1.1], proxy-server-nameserver: [1.1.1.1]"},
             {"nothing is lost",
              "fallback: [1.1.1.1], nameserver: [2.2.2.2], fallback-filter: {geoip: false}, fake-ip-filter: "
              "[a]",
              "fallback: [1.1.1.1], nameserver: [2.2.2.2], fallback-filter: {geoip: false}, fake-ip-filter: "
              "[a]"},
         }) {
        auto config = from_yaml(fmt::format("{}dns: {{{}}}", groups, dns));
        // Only the file for sites is missing, so the check for "geoip:cn", which is made unless
        // the filter turns it off, loses nothing. The third case thus depends on `x` alone. Its
        // filter may stay, as it counts only while there is a "fallback".
        leave_out(config, {geo_data::sites});
        auto expected = replace_all(std::string(left), "NODE", through_node);
        // The key needs quotes: it has commas, which would end it within braces, and begins with
        // "*", which marks an alias in YAML.
        expected = replace_all(expected, "LOCAL", "'*,+.home.arpa,+.internal,+.lan,+.local'");
        EXPECT_EQ(write_yaml(config["dns"]), same_yaml(fmt::format("{{{}}}", expected))) << name;
    }
}

// Other name servers give other addresses, so "IP-CIDR,1.0.0.0/8,N" may miss a site that was meant for it.
TEST(MissingGeoData, CostTheRulesThatGoByNamesAndAddressesOfOthers) {
    // Gives the place of the local rule, which is the number of rules kept before the cut. None of
    // the three rules needs geo data, so a cut can come only from the settings.
    auto const kept = [](std::string_view settings) {
        auto config = from_yaml(fmt::format(
            "{}{}\nrules: ['DOMAIN,a,DIRECT', 'IP-CIDR,1.0.0.0/8,N', 'MATCH,DIRECT']", groups, settings));
        leave_out(config, {geo_data::sites});
        auto const& rules = *config["rules"].list();
        return std::ranges::find_if(
                   rules, [](Value const& rule) { return rule.text()->view().contains("GEOIP,LAN"); }) -
               rules.begin();
    };
    // "DOMAIN,a" goes by the name and stays. "IP-CIDR" goes by the address and is the first lost
    // one.
    EXPECT_EQ(kept("dns: {nameserver-policy: {'geosite:x': 1.1.1.1}}"), 1);
    // A changed sniffer may find other names, so even "DOMAIN,a" is lost and nothing stays before
    // the cut.
    EXPECT_EQ(kept("sniffer: {skip-domain: ['geosite:x']}"), 0);
    EXPECT_EQ(kept("dns: {fake-ip-filter: ['geosite:x']}"), 1) << "sites with made-up addresses";
}

TEST(MissingGeoData, CostTheirSettingsAlone) {
    // The profile has no nodes, so the change to the sniffer doesn't make its rules lost. With a
    // node, they would be cut at the first one.
    auto config = from_yaml(
        "{sniffer: {skip-domain: ['geosite:cn', b], skip-dst-address: ['geoip:cn']}, rules: ['GEOIP,CN,a']}");
    leave_out(config, {geo_data::sites});
    EXPECT_EQ(write_yaml(config["sniffer"]), same_yaml("{skip-domain: [b], skip-dst-address: ['geoip:cn']}"));
    EXPECT_EQ(config["rules"], Value(List::of("GEOIP,CN,a")));

    // With "geodata-mode", GEOIP needs another file than the missing one. No file is noted, so the
    // configuration isn't replaced, and even a rule that is a number stays.
    for (std::string_view const unchanged :
         {"{geodata-mode: true, rules: [5]}", "{geodata-mode: true, rules: ['GEOIP,CN,a']}"})
        expect_yaml({{"the other file", unchanged, unchanged}},
                    [](Mapping& config) { leave_out(config, {geo_data::addresses}); });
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
        // Each group has the next one as its only member, and the last, 49999, has the node 50000.
        // A search that called itself for each member would go 50,000 calls deep.
        nested.append(Mapping{{"name", fmt::format("{}", i)},
                              {"type", "fallback"},
                              {"hidden", true},
                              {"proxies", List::of(fmt::format("{}", i + 1))}});
        rules.append(fmt::format("DOMAIN,{},{}", i, i));
        policy.set(fmt::format("geosite:{}", i), "1.1.1.1#0");
    }
    // One rule with 50,000 conditions inside each other, and the only lost one in the list.
    rules.append(fmt::format("{}GEOSITE,a{},0", repeated("NOT,(("), repeated("))")));
    Mapping config{{"proxies", List::of(Mapping{{"name", fmt::format("{}", many)}, {"type", "ss"}})},
                   {"proxy-groups", nested},
                   {"rules", rules},
                   {"dns", Mapping{{"nameserver-policy", policy}}}};
    auto const begun = std::clock();
    // The file is needed by each policy entry and by the last rule, but is returned once.
    EXPECT_EQ(leave_out_geo_data(config, {geo_data::sites}, {}).size(), 1u);
    EXPECT_LT(std::clock() - begun, 5 * CLOCKS_PER_SEC);
    // The lost policy entries cost only rules that go by addresses, so all 50,000 DOMAIN rules
    // stay. The nested one ends the list and gives way to three: 50,003.
    EXPECT_EQ(config["rules"].list()->size(), std::size_t(many) + 3);
}

}  // namespace
}  // namespace tolmo
