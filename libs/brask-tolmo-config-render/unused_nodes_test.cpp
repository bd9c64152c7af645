/*
 * Runs leaves_nodes_unused over small YAML configurations, each a fixed set of nodes and groups
 * joined with one variant of rules, listeners or tunnels. The first list must report nodes unused,
 * the second must not, and the last checks cover providers and a configuration without real nodes.
 */
#include "brask-tolmo-config-render/unused_nodes.h"

#include <gtest/gtest.h>

#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

TEST(UnusedNodes, AreThoseThatNoRuleLeadsTo) {
    // Only n is a node that can go unused; d is of type direct. G and H name each other and D
    // names itself, so a walk that doesn't remember visited groups would never end.
    constexpr std::string_view nodes =
        "proxies: [{name: n, type: ss}, {name: d, type: direct}], proxy-groups: [{name: G, proxies: [DIRECT, "
        "H]}, "
        "{name: H, proxies: [G, n]}, {name: D, proxies: [D, d, REJECT]}, {name: A, include-all: 1}]";
    // Here a node's name appears only where it is no target: as a rule's payload, inside the
    // parentheses of AND, or under the misspelled key rule. D leads to d, REJECT and itself, so it
    // reaches no node.
    for (std::string_view const rest :
         {"", "rules: ", "rules: []", "rule: ['MATCH,G']",
          "rules: ['MATCH,DIRECT', 'DOMAIN,n,REJECT', 'MATCH']",
          "rules: ['GEOIP,CN,D,no-resolve', 'MATCH,d', '', ',', 'MATCH,gone', 5]",
          "rules: ['AND,((DOMAIN,n),(NETWORK,G)),DIRECT']", "listeners: [{proxy: D}, {}]"})
        EXPECT_TRUE(leaves_nodes_unused(from_yaml(fmt::format("{{{}, {}}}", nodes, rest)))) << rest;
    // One path to n is enough: MATCH,G goes from G to H to n. Case and spaces in a rule don't
    // matter, and a trailing no-resolve is not the target.
    for (std::string_view const rest :
         {"rules: ['MATCH,G']", "rules: ['MATCH,DIRECT', ' domain-suffix , x , n ']", "rules: ['MATCH,A']",
          "rules: ['AND,((DOMAIN,x),(NETWORK,udp)),H']", "rules: ['RULE-SET,x,G,no-resolve']",
          "rules: ['SUB-RULE,(NETWORK,udp),s'], sub-rules: {s: ['MATCH,n']}", "tunnels: [{proxy: G}]"})
        EXPECT_FALSE(leaves_nodes_unused(from_yaml(fmt::format("{{{}, {}}}", nodes, rest)))) << rest;

    EXPECT_TRUE(
        leaves_nodes_unused(from_yaml("{proxy-providers: {p: {}}, proxy-groups: [{name: G, use: [p]}]}")));
    EXPECT_FALSE(leaves_nodes_unused(
        from_yaml("{proxy-providers: {p: {}}, proxy-groups: [{name: G, use: [p]}], rules: ['MATCH,G']}")));
    // A direct proxy alone leaves nothing that could be unused, even with empty rules.
    EXPECT_FALSE(leaves_nodes_unused(from_yaml("{proxies: [{name: d, type: direct}], rules: []}")))
        << "no nodes";
}

}  // namespace
}  // namespace tolmo
