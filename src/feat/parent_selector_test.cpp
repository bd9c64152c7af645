#include "feat/parent_selector.h"

#include <gtest/gtest.h>

#include "data/yaml.h"

namespace tolmo {
namespace {

TEST(ParentSelector, IsTheFirstThatListsTheGroup) {
    auto parent = [](std::string_view groups) {
        return find_parent_selector(read_yaml(groups).take(), "G").value_or("none");
    };
    EXPECT_EQ(parent("[{name: A, type: url-test, proxies: [G]}, {name: B, type: select, proxies: [x]}, "
                     "{name: GLOBAL, type: select, proxies: [G]}, {type: select, proxies: [G]}, 5, "
                     "{name: C, type: select, proxies: [x, !t G]}, {name: D, type: select, proxies: [G]}]"),
              "C");
    EXPECT_EQ(parent("[{name: GLOBAL, type: select, proxies: [G]}]"), "none");
    EXPECT_EQ(parent("{name: A, type: select, proxies: [G]}"), "none");
}

TEST(GroupSelection, FollowsWhatTheGroupsUseNowAndThroughWhatNodesAreDialled) {
    auto is_reached = [](std::string_view target, std::string_view now_of_a) {
        NameMap<corelink::Proxy> proxies;
        for (auto const name : {"A", "B", "C", "D", "node", "relayed", "balance"}) proxies[name].name = name;
        proxies["A"].now = Text(now_of_a);
        proxies["B"].now = "A";
        proxies["relayed"].dialer_proxy = "D";
        proxies["balance"].all = {"node", "relayed"};
        NameMap<bool> targets;
        for (auto const name : {"DIRECT", "B", "A"}) targets[name] = true;
        return find_group_selection(proxies, targets, target);
    };
    EXPECT_TRUE(is_reached("A", "node"));
    EXPECT_TRUE(is_reached("C", "C"));
    EXPECT_FALSE(is_reached("C", "node"));
    EXPECT_FALSE(is_reached("C", "B")) << "a circle";
    EXPECT_TRUE(is_reached("D", "relayed"));
    EXPECT_TRUE(is_reached("D", "balance"));
    EXPECT_FALSE(is_reached("D", "node"));

    NameMap<corelink::Proxy> proxies;
    for (auto const name : {"Auto", "D", "node", "relayed"}) proxies[name].name = name;
    proxies["Auto"].type = corelink::ProxyType::URLTest;
    proxies["Auto"].all = {"node", "relayed"};
    proxies["Auto"].now = "node";
    proxies["relayed"].dialer_proxy = "D";
    NameMap<bool> auto_alone;
    auto_alone["Auto"] = true;
    EXPECT_FALSE(find_group_selection(proxies, auto_alone, "D"));
    EXPECT_TRUE(find_group_selection(proxies, auto_alone, "D", Members::AlsoLater));
}

}  // namespace
}  // namespace tolmo
