#include "core/selection/open_connections.h"

#include <gmock/gmock.h>

#include "data/yaml.h"

namespace tolmo {
namespace {

TEST(OpenConnections, AreLostIfTheirGroupsLeadElsewhere) {
    auto const groups = from_value<corelink::Groups>(Mapping{{"proxies", read_yaml(R"(
- {name: GLOBAL, type: Selector, all: [DIRECT, Main], now: Main}
- {name: Main, type: Selector, all: [DIRECT, a, b, Fast, Spread], now: a}
- {name: Fast, type: URLTest, all: [DIRECT, a, b], now: b, fixed: ''}
- {name: Fixed, type: URLTest, all: [a, b], now: b, fixed: b}
- {name: Dead, type: URLTest, all: [a, b], now: b, fixed: a}
- {name: Spread, type: LoadBalance, all: [DIRECT, a]}
)")
                                                                             .take()}})
                            .take();
    struct Case {
        std::string_view mode;
        std::vector<Text> way;  // from the node to the outermost group
        std::string_view rule;
        bool is_lost;
    };
    for (auto const& [mode, way, rule, is_lost] : std::initializer_list<Case>{
             {"rule", {"DIRECT"}, "Domain", false},
             {"rule", {"a", "Main"}, "Match", false},
             {"rule", {"b", "Main"}, "Match", true},
             {"rule", {"DIRECT", "Main"}, "Match", true},
             {"rule", {"a", "Gone"}, "Match", true},
             {"rule", {"b", "Fast", "Main"}, "Match", true},
             {"rule", {"a", "Fast"}, "Match", false},
             {"rule", {"gone", "Fast"}, "Match", true},
             {"rule", {"DIRECT", "Fast"}, "Match", true},
             {"rule", {"a", "Fixed"}, "Match", true},
             {"rule", {"a", "Dead"}, "Match", false},
             {"rule", {"DIRECT", "Spread"}, "Match", false},
             {"rule", {"COMPATIBLE", "Spread"}, "Match", true},
             {"rule", {"a", "Main", "GLOBAL"}, "", true},
             {"rule", {"a", "Main", "GLOBAL"}, "Match", false},
             {"global", {"a", "Main", "GLOBAL"}, "", false},
             {"global", {"DIRECT", "GLOBAL"}, "", true},
             {"global", {"a", "Main"}, "Match", true},
             {"direct", {"DIRECT"}, "", false},
             {"direct", {"a", "Main"}, "Match", true},
         })
        EXPECT_EQ(has_lost_its_way({.chains = way, .rule = rule}, groups, mode), is_lost)
            << mode << " " << fmt::format("{}", fmt::join(way, " "));
    EXPECT_TRUE(has_lost_its_way({.chains = {"a", "Fast"}}, groups, "rule", "Fast")) << "was just chosen in";
}

}  // namespace
}  // namespace tolmo
