/*
 * Runs begin_with_chosen_nodes on small YAML configs and checks the `default-selected` of the
 * groups that come out. The choices are a map from group names to nodes, which `written` wraps
 * into the callback that the function asks. One test covers the groups of the config itself, the
 * other the GLOBAL group that is put after them, with the cases in which no node can be set for
 * it.
 */
#include "brask-tolmo-config-render/chosen_nodes.h"

#include <gtest/gtest.h>

#include "data/yaml.h"

namespace tolmo {
namespace {

// The YAML has to be a mapping, as the result is dereferenced unchecked. A group that `chosen`
// lacks gives nullopt, which means no choice.
Mapping written(std::string_view yaml, std::map<std::string_view, Text> const& chosen) {
    auto config = *read_yaml(yaml).take().mapping();
    begin_with_chosen_nodes(config, [&](std::string_view group) {
        auto const node = chosen.find(group);
        return node == chosen.end() ? std::nullopt : std::optional(node->second);
    });
    return config;
}

TEST(ChosenNodes, AreWhatTheGroupsBeginWith) {
    // Main's choice is a member, so b replaces a; Rest has no choice and keeps its b. Lost and
    // Late both ask for a node that their lists lack, but Late also has `use`, so its list doesn't
    // show all its members.
    auto const config = written(R"(
profile: {store-selected: true, store-fake-ip: true}
proxy-groups:
- {name: Main, type: select, proxies: [a, b], default-selected: a}
- {name: Rest, type: select, proxies: [a, b], default-selected: b}
- {name: Auto, type: url-test, proxies: [a, b]}
- {name: Lost, type: select, proxies: [a, b], default-selected: b}
- {name: Late, type: select, proxies: [a], use: [more], default-selected: a}
)",
                                {{"Main", "b"}, {"Auto", "a"}, {"Lost", "gone"}, {"Late", "gone"}});
    auto const& groups = config["proxy-groups"];
    // The lines below index the list, so a wrong size has to end the test.
    ASSERT_EQ(groups.list()->size(), 6);  // with GLOBAL
    EXPECT_EQ((*groups.list())[0]["default-selected"], Value("b"));
    EXPECT_EQ((*groups.list())[1]["default-selected"], Value("b"));
    EXPECT_TRUE((*groups.list())[2]["default-selected"].is_null());
    EXPECT_EQ((*groups.list())[3]["default-selected"], Value("b")) << "the core would use the first";
    EXPECT_EQ((*groups.list())[4]["default-selected"], Value("gone")) << "the provider may have it";
    EXPECT_EQ(config["profile"], Value(Mapping{{"store-selected", false}, {"store-fake-ip", true}}));
    EXPECT_EQ(written("{}", {})["profile"]["store-selected"], Value(false)) << "the core's default is true";
}

TEST(ChosenNodes, HoldForTheGlobalModeToo) {
    auto const nodes = std::string("proxies: [{name: a}, {name: 2024}]\n");
    auto const groups = std::string("proxy-groups: [{name: Hidden, hidden: true}, {name: Main}]\n");
    struct Case {
        std::string config;
        Text chosen, node;  // no node: the core's own group is all that it accepts
    };
    // "gone" falls back to the first group that isn't hidden, Main, and where there are no groups
    // to the first node, a.
    for (auto const& [config, chosen, node] : std::initializer_list<Case>{
             {nodes + groups, "2024", "2024"},
             {nodes + groups, "gone", "Main"},
             {nodes, "gone", "a"},
             {"proxy-groups: [{name: GLOBAL, proxies: [a]}]\n" + nodes, "2024", ""},
             {"proxy-providers: {GLOBAL: {type: file}}\n" + nodes, "2024", ""},
             {"proxies: [{name: GLOBAL}]", "GLOBAL", ""},
             {"proxies: [{name: .inf}]", "DIRECT", ""},
             {"mode: global", "DIRECT", ""},
         }) {
        // Qualified because the variable declared here hides the function in its own initializer.
        auto const written = tolmo::written(config, {{"GLOBAL", chosen}});
        auto const* all = written["proxy-groups"].list();
        auto const last = all && !all->empty() ? (*all)[all->size() - 1] : Value();
        EXPECT_EQ(last["default-selected"], node.empty() ? Value() : Value(node)) << config;
    }
    // Index 2 is GLOBAL, after Hidden and Main. A hidden group is still a member, though never the
    // fallback above.
    EXPECT_EQ((*written(nodes + groups, {})["proxy-groups"].list())[2]["proxies"],
              Value(List::of("DIRECT", "REJECT", "a", "2024", "Hidden", "Main")));
}

}  // namespace
}  // namespace tolmo
