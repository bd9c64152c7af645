/*
 * Checks which lost defaults and choices `find_lost_nodes` reports, and in which order, when the
 * default node HK 01 is missing from the groups that the core gives.
 */
#include "core/selection/lost_nodes.h"

#include <gtest/gtest.h>

#include "data/yaml.h"

namespace tolmo {
namespace {

TEST(LostNodes, AreAlsoTheDefaultsOfGroupsThatNowConnectDirectly) {
    auto const config = *read_yaml(R"(
proxy-groups:
- {name: Work, type: select, proxies: [DIRECT], default-selected: HK 01}
- {name: Unused, type: select, proxies: [DIRECT], default-selected: HK 01}
- {name: Main, type: select, proxies: [JP, DIRECT], default-selected: HK 01}
- {name: Rest, type: select, proxies: [Work, JP]}
rules: ['DOMAIN,a.example,Work', 'MATCH,Main']
)")
                             ->mapping();
    auto const groups = from_value<corelink::Groups>(Mapping{{"proxies", *read_yaml(R"(
- {name: Work, type: Selector, all: [DIRECT], now: DIRECT}
- {name: Unused, type: Selector, all: [DIRECT], now: DIRECT}
- {name: Main, type: Selector, all: [JP, DIRECT], now: JP}
- {name: Rest, type: Selector, all: [Work, JP], now: Work}
)")}}).take();
    // Unused and Main lack the same default, but no rule leads to Unused, and Main uses JP rather
    // than DIRECT.
    EXPECT_EQ(find_lost_nodes({}, groups, config, "rule"),
              (std::vector<LostNode>{{"Work", "HK 01", "DIRECT", true}}));
    EXPECT_EQ(find_lost_nodes({{"Work", "DIRECT"}}, groups, config, "rule"), std::vector<LostNode>())
        << "the user has chosen that";
    // Rest uses Work, which leads on to DIRECT, so it counts as direct although only the next
    // group is named. Main precedes Rest in the map but comes last, since direct ones are moved to
    // the front.
    EXPECT_EQ(find_lost_nodes({{"Main", "HK 01"}, {"Rest", "HK 01"}}, groups, config, "rule"),
              (std::vector<LostNode>{{"Rest", "HK 01", "Work", true},
                                     {"Work", "HK 01", "DIRECT", true},
                                     {"Main", "HK 01", "JP", false}}))
        << "a group can lead to one that connects directly";
}

}  // namespace
}  // namespace tolmo
