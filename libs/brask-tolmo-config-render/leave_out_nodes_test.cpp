/*
 * Runs leave_out_nodes on small configurations and compares the groups it leaves. All tests but
 * the last go through without_bad, which puts the nodes a, bad and b before the given text and
 * removes place 1, so a text only has to say how "bad" is named.
 */
#include "brask-tolmo-config-render/leave_out_nodes.h"

#include <gtest/gtest.h>

#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

// Without the node "bad", which is the second one.
Mapping without_bad(std::string_view rest) {
    // Doubled braces are literal ones for fmt; the single pair takes the text.
    auto config = from_yaml(fmt::format(
        "{{proxies: [{{name: a, type: ss}}, {{name: bad, type: ss}}, {{name: b, type: ss}}], {}}}", rest));
    EXPECT_TRUE(leave_out_nodes(config, {1}));
    return config;
}

TEST(LeaveOutNodes, LeavesGroupsThatNeverConnectDirectlyInTheirPlace) {
    struct Case {
        std::string_view type, before, after;
    };
    for (auto const& [type, before, after] : {
             Case{"select", "[bad, a, DIRECT]", "[a, DIRECT]"},
             {"select", "[bad, DIRECT, b, a]", "[b, DIRECT, a]"},
             {"select", "[a, DIRECT, bad]", "[a, DIRECT]"},
             {"select", "[DIRECT, bad, a]", "[DIRECT, bad, a]"},  // the user may have chosen it
             {"select", "[bad, DIRECT]", "[bad, DIRECT]"},
             {"select", "[bad, Only, a]", "[a, Only]"},
             {"url-test", "[bad, a]", "[a]"},
             {"url-test", "[bad, a, DIRECT]", "[a]"},
             {"url-test", "[bad, DIRECT]", "[bad]"},
             {"fallback", "[bad, a, DIRECT]", "[a, DIRECT]"},
             {"fallback", "[bad, DIRECT, a]", "[a]"},
             {"load-balance", "[bad]", "[bad]"},
         }) {
        // Only lists nothing but "bad" and keeps it, so "bad" is still named in every case and its
        // refusing group is appended as groups[2].
        auto const config =
            without_bad(fmt::format("proxy-groups: [{{name: G, type: {}, proxies: {}}}, "
                                    "{{name: Only, type: select, proxies: [bad]}}]",
                                    type, before));
        auto const& groups = *config["proxy-groups"].list();
        EXPECT_EQ(groups[0]["proxies"], from_yaml(fmt::format("{{x: {}}}", after))["x"]) << type << before;
        EXPECT_EQ(groups[2], Value(from_yaml("{name: bad, type: select, proxies: [REJECT], hidden: true}")));
    }
}

TEST(LeaveOutNodes, RefusesWhatElseNamesThem) {
    // None of these has groups of its own, so the one counted is the refusing group. They cover
    // spaces around a name, the "#" and "&" of an address, and deeper mappings.
    for (std::string_view const named :
         {"rules: ['DOMAIN,x, bad ,no-resolve']", "sub-rules: {s: ['MATCH,bad']}",
          "dns: {nameserver: ['https://x/dns-query#bad&h3=true']}", "rule-providers: {r: {proxy: bad}}",
          "proxy-providers: {p: {override: {dialer-proxy: bad}}}"})
        EXPECT_EQ(without_bad(named)["proxy-groups"].list()->size(), 1) << named;
    // G loses "bad" along with its preset, and the filter "ba" is not the whole name. Nothing
    // names the node any more, so no third group is expected.
    auto const unnamed = without_bad(
        "proxy-groups: [{name: G, type: select, proxies: [bad, a], default-selected: bad}, "
        "{name: All, type: select, include-all: true, filter: ba}], rules: ['MATCH,G']");
    EXPECT_EQ(
        unnamed["proxy-groups"],
        Value(from_yaml("{g: [{name: G, type: select, proxies: [a]}, {name: All, type: select, include-all: "
                        "true, filter: ba, empty-fallback: REJECT}]}")["g"]));
}

TEST(LeaveOutNodes, LeavesNoGroupThatWaitsForAListToConnectDirectly) {
    auto const config = without_bad(
        "proxy-providers: {p: {}}, proxy-groups: [{name: Taking, include-all: true, filter: ba}, "
        "{name: Naming, type: select, proxies: [bad], use: [p]}, {name: Other, type: select, use: [p]}]");
    auto const& groups = *config["proxy-groups"].list();
    // The first kept node is "a". Naming gets it as well, because its own list is now empty, while
    // Other has neither an emptied list nor "include-all" and gets none.
    EXPECT_EQ(groups[0]["empty-fallback"], Value("a"));
    EXPECT_EQ(groups[1]["empty-fallback"], Value("a"));
    EXPECT_EQ(groups[2]["empty-fallback"], Value());
}

TEST(LeaveOutNodes, KeepsNodesOfTheSameNameAndTheLastOne) {
    auto twice = from_yaml("{proxies: [{name: a, type: ss}, {name: a, type: x}], rules: ['MATCH,a']}");
    // The first node still bears the name, so the rule stays as it is and no refusing group is
    // made.
    EXPECT_TRUE(leave_out_nodes(twice, {1}));
    EXPECT_EQ(twice, from_yaml("{proxies: [{name: a, type: ss}], rules: ['MATCH,a']}"));
    // Only one node is left by now, so taking it out is refused. An empty set of places gives
    // false as well.
    EXPECT_FALSE(leave_out_nodes(twice, {0}));
    EXPECT_FALSE(leave_out_nodes(twice, {}));
}

}  // namespace
}  // namespace tolmo
