/*
 * Checks the search for empty groups on small configurations, each paired with what the core would
 * report for it. The first test keeps both fixed except for the mode and the nodes that Main and
 * GLOBAL use, so its results differ by what is reached. The second looks at one configured group
 * at a time against the same list of the core.
 */
#include "core/selection/empty_groups.h"

#include <gmock/gmock.h>

#include "data/json.h"
#include "data/yaml.h"

namespace tolmo {
namespace {

// Wraps a plain YAML list the way the core's answer holds it, under "proxies".
corelink::Groups groups(std::string_view yaml) {
    return from_value<corelink::Groups>(Mapping{{"proxies", read_yaml(yaml).take()}}).take();
}

TEST(EmptyGroups, AreToldIfTheyAreInUse) {
    auto const config = *read_yaml(R"(
proxy-groups:
- {name: Main, type: select, proxies: [HK, JP]}
- {name: HK, type: select, proxies: [a], exclude-filter: a, empty-fallback: REJECT}
- {name: JP, type: url-test, use: [p], filter: JP}
- {name: KR, type: url-test, use: [p], filter: KR}
- {name: Ads, type: select, proxies: [REJECT]}
- {name: Spread, type: load-balance, proxies: [KR, Main]}
- {name: US, type: fallback, proxies: [DIRECT]}
- {name: Home, type: select, proxies: [DIRECT]}
rules: ['DOMAIN,a.example,Ads', 'SUB-RULE,(NETWORK,udp),s', 'MATCH,Main']
sub-rules: {s: ['DOMAIN,b.example,JP']}
)")
                             ->mapping();
    // HK, KR and US are empty in each call; the arguments decide which of them is reached.
    auto const told = [&](std::string_view main, std::string_view mode, std::string_view global) {
        auto const all = groups(fmt::format(R"(
- {{name: Main, type: Selector, all: [HK, JP], now: {}}}
- {{name: HK, type: Selector, all: [REJECT], now: REJECT}}
- {{name: JP, type: URLTest, all: [a, b], now: a}}
- {{name: KR, type: URLTest, all: [COMPATIBLE], now: COMPATIBLE}}
- {{name: Ads, type: Selector, all: [REJECT], now: REJECT}}
- {{name: US, type: Fallback, all: [DIRECT], now: DIRECT}}
- {{name: Home, type: Selector, all: [DIRECT], now: DIRECT}}
- {{name: Spread, type: LoadBalance, all: [KR, Main]}}
- {{name: GLOBAL, type: Selector, all: [DIRECT, Spread], now: {}}}
)",
                                            main, global));
        return write_json(find_empty_groups(all, config, mode));
    };
    // Main leads to JP, which has nodes. Ads is reached too, but its REJECT is its own member,
    // without an empty-fallback.
    EXPECT_EQ(told("JP", "rule", "Spread"), "[]");
    EXPECT_EQ(told("HK", "rule", "Spread"), R"([{"name":"HK","refuses":true}])");
    // Main's members don't include US: the walk follows the node in use without looking it up
    // among them.
    EXPECT_EQ(told("US", "rule", "Spread"), R"([{"name":"US","refuses":false}])");
    // Home has DIRECT alone like US, but is a select group, so that counts as the user's wish.
    EXPECT_EQ(told("Home", "rule", "Spread"), "[]");
    // GLOBAL leads to Spread, which has no present node, so both KR and Main are followed.
    EXPECT_EQ(told("JP", "global", "Spread"), R"([{"name":"KR","refuses":false}])");
    // The path ends at DIRECT, so HK isn't reached although Main uses it.
    EXPECT_EQ(told("HK", "global", "DIRECT"), "[]");
    EXPECT_EQ(told("HK", "direct", "Spread"), "[]");
}

TEST(EmptyGroups, LackNodesIfTheirListsGaveNone) {
    auto const all = groups(R"(
- {name: Main, type: Selector, all: [Auto, DIRECT], now: Auto}
- {name: Auto, type: URLTest, all: [a], now: a}
- {name: Home, type: Selector, all: [DIRECT, REJECT], now: DIRECT}
- {name: Empty, type: LoadBalance, all: [COMPATIBLE]}
- {name: Late, type: Selector, all: [DIRECT], now: DIRECT}
)");
    // Auto keeps Main from lacking nodes, as it isn't a built-in target. Home takes nothing from
    // lists, and the core doesn't know Gone. Late lists DIRECT itself, yet its provider gave
    // nothing.
    for (auto const& [group, lacks] : std::initializer_list<std::pair<std::string_view, bool>>{
             {"{name: Main, use: [p], proxies: [Auto, DIRECT]}", false},
             {"{name: Auto, use: [p]}", false},
             {"{name: Home, proxies: [DIRECT, REJECT]}", false},
             {"{name: Gone, use: [p]}", false},
             {"{name: Empty, include-all-providers: true}", true},
             {"{name: Late, use: [p], proxies: [DIRECT]}", true},
         }) {
        auto const config = read_yaml(fmt::format("proxy-groups: [{}]", group));
        EXPECT_EQ(has_group_without_nodes(all, *config->mapping()), lacks) << group;
    }
}

}  // namespace
}  // namespace tolmo
