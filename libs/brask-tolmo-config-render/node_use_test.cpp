/*
 * Checks on small YAML configurations what rules use of nodes, and what is added to a profile that
 * lacks a last rule. Most cases are fragments that are formatted into a mapping with fixed nodes,
 * so doubled braces stand for single ones, and a failing case is printed by its text. The
 * configurations that lead_rest_to_nodes() has changed are also given to leaves_nodes_unused(), so
 * the two functions must agree on what leads to a node.
 */
#include "brask-tolmo-config-render/node_use.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <ctime>

#include "data/content.h"
#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

TEST(UnusedNodes, AreThoseThatNoRuleLeadsTo) {
    // G and H hold each other, yet both lead to n. D holds itself, a "direct" entry and REJECT, so
    // it leads to no node. A names no members, but includes all.
    constexpr std::string_view nodes =
        "proxies: [{name: n, type: ss}, {name: d, type: direct}], proxy-groups: [{name: G, proxies: [DIRECT, "
        "H]}, "
        "{name: H, proxies: [G, n]}, {name: D, proxies: [D, d, REJECT]}, {name: A, include-all: 1}]";
    // Names count only as targets: n as a payload and G inside a condition use nothing. Lines
    // without a target, unknown targets and a number instead of text are passed over.
    for (std::string_view const rest :
         {"", "rules: ", "rules: []", "rule: ['MATCH,G']",
          "rules: ['MATCH,DIRECT', 'DOMAIN,n,REJECT', 'MATCH']",
          "rules: ['GEOIP,CN,D,no-resolve', 'MATCH,d', '', ',', 'MATCH,gone', 5]",
          "rules: ['AND,((DOMAIN,n),(NETWORK,G)),DIRECT']", "listeners: [{proxy: D}, {}]"})
        EXPECT_TRUE(leaves_nodes_unused(from_yaml(fmt::format("{{{}, {}}}", nodes, rest)))) << rest;
    // Spaces and lower case don't hide a rule's target, and one line that leads to a node is
    // enough, even in a sub-rule. A tunnel's "proxy" counts without any rule.
    for (std::string_view const rest :
         {"rules: ['MATCH,G']", "rules: ['MATCH,DIRECT', ' domain-suffix , x , n ']", "rules: ['MATCH,A']",
          "rules: ['AND,((DOMAIN,x),(NETWORK,udp)),H']", "rules: ['RULE-SET,x,G,no-resolve']",
          "rules: ['SUB-RULE,(NETWORK,udp),s'], sub-rules: {s: ['MATCH,n']}", "tunnels: [{proxy: G}]"})
        EXPECT_FALSE(leaves_nodes_unused(from_yaml(fmt::format("{{{}, {}}}", nodes, rest)))) << rest;

    // A provider counts as having nodes even if nothing is known of its content.
    EXPECT_TRUE(
        leaves_nodes_unused(from_yaml("{proxy-providers: {p: {}}, proxy-groups: [{name: G, use: [p]}]}")));
    EXPECT_FALSE(leaves_nodes_unused(
        from_yaml("{proxy-providers: {p: {}}, proxy-groups: [{name: G, use: [p]}], rules: ['MATCH,G']}")));
    EXPECT_FALSE(leaves_nodes_unused(from_yaml("{proxies: [{name: d, type: direct}], rules: []}")))
        << "no nodes";
}

TEST(RuleSets, SendThroughNodesWhatARuleGivesThem) {
    struct Case {
        std::string_view rule;
        bool does, also_if_rest_has_node;
    };
    // The last two columns are the results with `rest_is_direct` true and false. "abroad 2" is
    // another set, since names are compared whole. The "SUB-RULE" line counts although no list s
    // exists, because its target isn't looked at.
    for (auto const& [rule, does, also_if_rest_has_node] : std::initializer_list<Case>{
             {"RULE-SET,abroad,G", true, false},
             {"RULE-SET,abroad,REJECT", false, false},
             {"RULE-SET,abroad 2,G", false, false},
             {"DOMAIN,abroad,G", false, false},
             {"NOT,((RULE-SET,abroad)),DIRECT", true, true},
             {"SUB-RULE,(RULE-SET,abroad),s", true, false},
         }) {
        auto const config = from_yaml(fmt::format(
            "{{proxies: [{{name: n, type: ss}}], proxy-groups: [{{name: G, proxies: [n]}}], rules: ['{}']}}",
            rule));
        EXPECT_EQ(rule_sets_for_nodes(config, true).contains("abroad"), does) << rule;
        EXPECT_EQ(rule_sets_for_nodes(config, false).contains("abroad"), also_if_rest_has_node) << rule;
    }
}

TEST(ProfilesWithoutRules, LeadAllToTheirNodes) {
    struct Case {
        std::string_view config, last_rule;
    };
    for (auto const& [config, last_rule] : {
             // In the second case, the groups before G don't fit: D begins with DIRECT, H is
             // hidden, "x,y" has a comma, and U tests both n and DIRECT. G begins with D, but its
             // default is A, which has only n. In the third, R holds only itself and PROXY is
             // empty, so a new group is needed under a free name.
             Case{"proxy-groups: [{name: G, type: select, proxies: [n, DIRECT]}]", "MATCH,G"},
             {"proxy-groups: [{name: D, type: select, proxies: [DIRECT, n]}, {name: H, hidden: true, "
              "proxies: [n]}, "
              "{name: 'x,y', proxies: [n]}, {name: U, type: url-test, proxies: [n, DIRECT]}, "
              "{name: G, type: select, proxies: [D, U, A], default-selected: A}, "
              "{name: A, type: url-test, proxies: [n]}], rules: ['DOMAIN,x,DIRECT']",
              "MATCH,G"},
             {"proxy-groups: [{name: R, type: select, proxies: [R]}, {name: PROXY, proxies: []}]",
              "MATCH,PROXY+"},
             {"rules: []", "MATCH,PROXY"},
         }) {
        auto with_nodes = from_yaml(
            fmt::format("{{proxies: [{{name: d, type: direct}}, {{name: n, type: ss}}], {}}}", config));
        EXPECT_TRUE(lead_rest_to_nodes(with_nodes)) << config;
        auto const& rules = *with_nodes["rules"].list();
        EXPECT_EQ(rules[rules.size() - 1], Value(last_rule)) << config;
        EXPECT_FALSE(leaves_nodes_unused(with_nodes)) << config;
    }
    // Each could be followed through all the others again.
    auto const repeated = fmt::format("[{}n]", fmt::join(std::vector<std::string_view>(100'000, "A, "), ""));
    auto circle =
        from_yaml(fmt::format("{{proxies: [{{name: n, type: ss}}], proxy-groups: [{{name: A, type: url-test, "
                              "proxies: {}}}, {{name: B, type: url-test, proxies: {}}}]}}",
                              repeated, repeated));
    // Taken after parsing, and in processor time, so that only the work of the call counts and not
    // the waiting on a busy machine.
    auto const begun = std::clock();
    EXPECT_TRUE(lead_rest_to_nodes(circle));
    EXPECT_LT(std::clock() - begun, 3 * CLOCKS_PER_SEC);

    // The key 1 is a number in YAML, but "use" must name it as text. The "direct" entry d isn't a
    // node, so it isn't a member.
    auto all = from_yaml(
        "{proxies: [{name: d, type: direct}, {name: b, type: ss}, {name: a, type: ss}], proxy-providers: {1: "
        "{}}}");
    EXPECT_TRUE(lead_rest_to_nodes(all));
    EXPECT_EQ(all["proxy-groups"],
              Value(from_yaml("{g: [{name: PROXY, type: select, proxies: [b, a], use: ['1']}]}")["g"]));

    // Own begins with n, but is the user's, so a new group is made. It leaves out o, which is
    // dialled through PROXY, and p, which is dialled through o.
    auto own = from_yaml(
        "{proxies: [{name: i, type: direct, interface-name: i}, {name: o, type: ss, dialer-proxy: PROXY}, "
        "{name: p, type: ss, dialer-proxy: o}, "
        "{name: n, type: ss}], proxy-groups: [{name: Own, proxies: [n]}]}");
    EXPECT_TRUE(lead_rest_to_nodes(own, {from_yaml("{name: Own}")}));
    EXPECT_EQ(list_in(own["proxy-groups"])[0],
              Value(from_yaml("{name: PROXY, type: select, proxies: [n, i]}")));
    // Neither a profile without nodes nor one whose "MATCH" connects directly may be changed.
    for (std::string_view const config :
         {"{proxies: []}", "{proxies: [{name: n, type: ss}], rules: ['MATCH,DIRECT']}"}) {
        auto unchanged = from_yaml(config);
        EXPECT_FALSE(lead_rest_to_nodes(unchanged));
        EXPECT_EQ(unchanged, from_yaml(config));
    }
}

}  // namespace
}  // namespace tolmo
