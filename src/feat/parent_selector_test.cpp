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

TEST(GroupSelection, FollowsWhatTheGroupsUseNow) {
    auto is_reached = [](std::string_view target, std::string_view now_of_a) {
        std::vector<corelink::Proxy> groups(3);
        for (int i = 0; auto name : {"A", "B", "C"}) groups[i++].name = name;
        groups[0].now = Text(now_of_a);
        groups[1].now = Text("A");
        return find_group_selection(groups, {.list = {{.proxy = "DIRECT"}, {.proxy = "B"}, {.proxy = "A"}}},
                                    target);
    };
    EXPECT_TRUE(is_reached("A", "node"));
    EXPECT_TRUE(is_reached("C", "C"));
    EXPECT_FALSE(is_reached("C", "node"));
    EXPECT_FALSE(is_reached("C", "B")) << "a circle";
}

}  // namespace
}  // namespace tolmo
