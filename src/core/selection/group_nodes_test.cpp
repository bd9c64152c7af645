#include "core/selection/group_nodes.h"

#include <gmock/gmock.h>

#include "data/yaml.h"

namespace tolmo {
namespace {

corelink::Groups groups(std::string_view yaml) {
    return from_value<corelink::Groups>(Mapping{{"proxies", read_yaml(yaml).take()}}).take();
}

TEST(GroupNodes, AreTheChosenOnesElseTheDefaults) {
    GroupDefaults const defaults(*read_yaml(R"(
proxy-groups:
- {name: Plain, type: select, default-selected: '', proxies: [a, b]}
- {name: Named, type: select, default-selected: b, proxies: [a, b]}
- {name: Late, type: select, default-selected: later, use: [p]}
)")
                                      ->mapping());
    auto const all = groups(R"(
- {name: Plain, type: Selector, all: [a, b], now: b}
- {name: Named, type: Selector, all: [a, b], now: a}
- {name: Late, type: Selector, all: [a, b], now: b}
- {name: Empty, type: Selector, all: [COMPATIBLE], now: COMPATIBLE}
- {name: Fast, type: URLTest, all: [a, b], now: b, fixed: b}
- {name: Safe, type: Fallback, all: [a, b], now: b, fixed: ''}
- {name: Spread, type: LoadBalance, all: [a, b]}
- {name: GLOBAL, type: Selector, all: [DIRECT, a, Named], now: DIRECT}
)");
    struct Case {
        std::string_view group;
        std::optional<Text> chosen;
        std::string_view node;  // "-": nothing to choose
    };
    // The present node doesn't count: Plain uses b, but gets a without a valid choice, and Named
    // goes from a to its default b. Late's default isn't among its members, so the first one is
    // taken. Fast and Safe get an empty text where a selector would get a default.
    for (auto const& [name, chosen, node] : std::initializer_list<Case>{
             {"Plain", "b", "b"},
             {"Plain", "gone", "a"},
             {"Plain", std::nullopt, "a"},
             {"Named", std::nullopt, "b"},
             {"Late", std::nullopt, "a"},
             {"Empty", "a", "-"},
             {"Fast", "a", "a"},
             {"Fast", "gone", ""},
             {"Safe", std::nullopt, ""},
             {"Spread", std::nullopt, ""},
             {"GLOBAL", std::nullopt, "Named"},
             {"GLOBAL", "DIRECT", "DIRECT"},
         })
        EXPECT_EQ(node_for(*find_group(all, name), chosen, defaults).value_or("-"), node) << name;
}

TEST(GroupNodes, TheStandInFollowsTheUsersChoice) {
    auto const config =
        *read_yaml("proxy-groups: [{name: Ads}, {name: Auto}, {name: Main}, {name: Video}]")->mapping();
    auto const all = groups(R"(
- {name: Ads, type: Selector, all: [REJECT, DIRECT], now: REJECT}
- {name: Auto, type: URLTest, all: [a, b, DIRECT], now: a}
- {name: Main, type: Selector, all: [Auto, b, DIRECT, Safe], now: b}
- {name: Video, type: Selector, all: [Main, DIRECT], now: DIRECT}
- {name: Safe, type: Fallback, all: [a, b], now: a}
- {name: Loop, type: Selector, all: [Loop], now: Loop}
- {name: Own, type: URLTest, all: [a, b], now: a}
)");
    auto const node = [&](std::map<Text, Text> const& chosen, std::string_view main) {
        auto now = all;
        // Index 2 is Main in the list above, so the order there matters.
        now.proxies[2].now = main;
        return node_for_stand_in(*find_group(now, "Own"), now, chosen, config);
    };
    // Ads comes first but leads to REJECT, which Own doesn't have; Auto then leads to a.
    EXPECT_EQ(node({}, "b"), "a") << "the first group that leads to a node";
    // The choice puts Main before Auto, though Auto is earlier in the configuration.
    EXPECT_EQ(node({{"Main", "b"}}, "b"), "b");
    // Safe isn't a member of Own, so the path goes on through it to a.
    EXPECT_EQ(node({{"Main", "Safe"}}, "Safe"), "a");
    // DIRECT is no member of Own, so the chosen Main gives nothing and the second pass finds a
    // through Auto.
    EXPECT_EQ(node({{"Main", "DIRECT"}}, "DIRECT"), "a");
    // Both have choices, and Main comes first in the configuration: it leads through Auto to a.
    EXPECT_EQ(node({{"Video", "Main"}, {"Main", "Auto"}}, "Auto"), "a");
}

}  // namespace
}  // namespace tolmo
