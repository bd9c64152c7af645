#include "brask-tolmo-config-render/selector_node.h"

#include <gtest/gtest.h>

#include "data/yaml.h"

namespace tolmo {
namespace {

TEST(SelectorNode, IsTheChosenOneElseTheDefaultElseTheFirst) {
    constexpr auto none = std::nullopt;
    constexpr bool more_may_come = true;
    struct Case {
        std::vector<Text> members;
        std::optional<Text> chosen, preset;
        std::string_view node;
        bool more_may_come = false;
    };
    for (auto const& [members, chosen, preset, node, may_come] : std::initializer_list<Case>{
             {{"a", "b"}, none, none, "a"},
             {{"a", "b"}, "b", none, "b"},
             {{"a", "b"}, "b", "a", "b"},
             {{"a", "b"}, none, "b", "b"},
             {{"a", "b"}, "gone", none, "a"},
             {{"a", "b"}, "gone", "b", "b"},
             {{"a", "b"}, "gone", "gone too", "a"},
             {{"a", "b"}, "", "", "a"},
             {{"a"}, "late", "a", "late", more_may_come},
             {{"a"}, none, "late", "late", more_may_come},
             {{}, none, none, "", more_may_come},
         })
        EXPECT_EQ(node_of_selector({members, may_come}, chosen, preset), node)
            << chosen.value_or("-").view() << " " << preset.value_or("-").view();
}

TEST(SelectorNode, OfGlobalIsByDefaultNeitherDirectNorRejected) {
    auto const config = *read_yaml("proxy-groups: [{name: Hidden, hidden: true}, {name: Auto}]")->mapping();
    auto const none = [](std::string_view) { return std::optional<Text>(); };
    EXPECT_EQ(default_of_global({"DIRECT", "REJECT", "Hidden", "node1", "Auto"}, config, none), "Auto");
    EXPECT_EQ(default_of_global({"DIRECT", "node1"}, config, none), "node1");
    auto const others = *read_yaml(R"(
proxies: [{name: n, type: ss}, {name: d, type: direct}]
proxy-groups: [{name: Work, type: select, proxies: [Ads]}, {name: Ads, type: select, proxies: [REJECT, n]}, {name: D, type: select, proxies: [d, n]},
  {name: Main, type: select, proxies: [d, n], default-selected: n}]
)")
                             ->mapping();
    EXPECT_EQ(default_of_global({"DIRECT", "Work", "Ads", "D", "Main"}, others, none), "Main");
    EXPECT_EQ(default_of_global({"DIRECT", "Work", "Ads", "D"}, others, none), "Work");
    auto const in_ads = [](std::string_view group) {
        return group == "Ads" ? std::optional<Text>("n") : std::nullopt;
    };
    EXPECT_EQ(default_of_global({"DIRECT", "Work", "Ads", "D", "Main"}, others, in_ads), "Work")
        << "it leads to a node now";
    EXPECT_EQ(default_of_global({"DIRECT", "REJECT"}, config, none), "DIRECT");
}

}  // namespace
}  // namespace tolmo
