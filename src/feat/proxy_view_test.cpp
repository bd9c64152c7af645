/*
 * Runs small YAML configurations through collect_configured_groups() and compares a one-line
 * summary of the result. The rows cover absent and mistyped groups, values of the wrong type, the
 * include-all switches and repeated or special names.
 */
#include "feat/proxy_view.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include "data/yaml.h"

namespace tolmo {
namespace {

// "NAME:uses/excluded" for each group.
std::string groups_of(std::string_view yaml) {
    auto groups = collect_configured_groups(*read_yaml(yaml).take().mapping());
    std::string all = fmt::format("{}", fmt::join(groups.names, ","));
    // The names above keep the configuration's order, whereas the entries come sorted by name,
    // hence "B,A" followed by A's entry and then B's.
    for (auto const& [name, group] : groups.entries)
        all +=
            fmt::format(" {}:{}/{}", name, fmt::join(group.uses, ","), fmt::join(group.exclude_types, ","));
    return all;
}

TEST(ConfiguredGroups, AreReadAsFarAsTheyMakeSense) {
    // In the last row the second A has no `use`, so it clears the first one's x, yet A is listed
    // once.
    for (auto [yaml, expected] : std::initializer_list<std::pair<char const*, char const*>>{
             {"mode: rule", ""},
             {"proxy-groups: {name: A}", ""},
             {"proxy-groups: [7, {name: 7}, {use: [x]}, {name: A, use: x, exclude-type: 5}]", "A A:/"},
             {"proxy-groups: [{name: B, use: [y, 5, x]}, {name: A, exclude-type: 'vmess|| trojan|'}]",
              "B,A A:/vmess,, trojan, B:y,x/"},
             {"{proxy-providers: {b: {}, a: {}}, proxy-groups: [{name: A, include-all: true, use: [x]}, "
              "{name: B, include-all-providers: !x true}, {name: C, include-all: 'true'}]}",
              "A,B,C A:a,b/ B:a,b/ C:/"},
             {"proxy-groups: [{name: A, use: [x]}, {name: GLOBAL}, {name: global}, {name: ''}, {name: A}]",
              "A,global :/ A:/ GLOBAL:/ global:/"},
         })
        EXPECT_EQ(groups_of(yaml), expected) << yaml;
}

}  // namespace
}  // namespace tolmo
