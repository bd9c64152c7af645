#include "core/selection/selected_nodes_plan.h"

#include <ranges>

#include <gmock/gmock.h>

#include "data/yaml.h"

namespace tolmo {
namespace {

corelink::Proxies proxies(std::string_view yaml) {
    return from_value<corelink::Proxies>(Mapping{{"proxies", read_yaml(yaml).take()}}).take();
}

// "A/x B/y": groups with their nodes; either may be missing.
std::vector<PrfSelected> remembered(std::string_view text) {
    std::vector<PrfSelected> selected;
    auto const words = read_yaml(fmt::format("[{}]", text)).take();
    for (auto const& word : *words.list()) {
        auto record = word.text()->view();
        auto slash = record.find('/');
        auto part = [](std::string_view text) {
            return text.empty() ? std::nullopt : std::optional<Text>(text);
        };
        selected.push_back({part(record.substr(0, slash)), part(record.substr(slash + 1))});
    }
    return selected;
}

std::string shown(SelectedNodesPlan const& plan) {
    std::string text;
    for (auto const& [group, node] : plan.selected) text += fmt::format("{}/{} ", *group, *node);
    text += "|";
    for (auto const& [group, node] : plan.activations) text += fmt::format(" {}/{}", group, node);
    text += fmt::format(" | {}", plan.repaired_count);
    for (auto const& [group, node, used] : plan.lost) text += fmt::format(" {}/{}->{}", group, node, used);
    return text;
}

TEST(SelectedNodesPlan, PutsBackWhatTheCoreListsAndKeepsTheRestWhileItsGroupExists) {
    constexpr auto group = "{G: {type: Selector, all: [a, b], now: a}}";
    constexpr auto empty = "{G: {type: Selector, now: a}}";
    constexpr auto waiting = "{G: {type: Selector, all: [COMPATIBLE], now: COMPATIBLE}}";
    constexpr auto relay = "{G: {type: Relay, all: [a, b], now: b}}";
    constexpr auto automatic = "{G: {type: URLTest, all: [a, b], now: b, fixed: c}}";
    constexpr auto spread = "{G: {type: LoadBalance, all: [a, b]}}";
    struct Case {
        std::string_view remembered, earlier, newest, plan;
    };
    for (auto const& [records, earlier, newest, plan] : std::initializer_list<Case>{
             {"", "", "{}", "| | 0"},
             {"A/x, B/y, A/z", "", "{}", "B/y A/z | | 1"},
             {"G/, /a", "", group, "| | 2"},
             {"G/b", "", group, "G/b | G/b | 0"},
             {"G/a", "", group, "G/a | | 0"},
             {"G/b", "", "{}", "G/b | | 0"},
             {"G/b", group, "{}", "G/b | | 0"},
             {"G/b", "{}", "{}", "| | 1"},
             {"G/b", group, empty, "G/b | | 0"},
             {"G/c", "", group, "G/c | | 0 G/c->a"},
             {"G/c", group, group, "G/c | | 0 G/c->a"},
             {"G/c", group, automatic, "G/c | | 0 G/c->b"},
             {"G/c", waiting, waiting, "G/c | | 0"},
             {"G/c", spread, spread, "G/c | | 0"},
             {"G/a", group, relay, "G/a | | 0"},
             {"G/c", group, "{G: {type: New, all: [a]}}", "G/c | | 0"},
         }) {
        std::optional<corelink::Proxies> before;
        if (!earlier.empty()) before = proxies(earlier);
        EXPECT_EQ(shown(build_selected_nodes_plan(remembered(records), before ? &*before : nullptr,
                                                  proxies(newest))),
                  plan)
            << records << " " << earlier << " " << newest;
    }
}

TEST(SelectedNodesPlan, TakesBackWhatWasChosenInAnotherProfile) {
    auto const defaults = default_nodes(*read_yaml(R"(
proxy-groups:
- {name: A, type: select, default-selected: '', proxies: [a, b]}
- {name: C, type: select, default-selected: b, proxies: [a, b]}
- {name: F, type: select, default-selected: later, use: [p]}
- {name: H, type: select, use: [q]}
- {name: D, type: url-test, proxies: [a, b]}
)")
                                             ->mapping());
    auto const now = proxies(R"(
GLOBAL: {type: Selector, all: [DIRECT, b, A], now: b}
A: {type: Selector, all: [a, b], now: b}
B: {type: Selector, all: [a, b], now: b}
C: {type: Selector, all: [a, b], now: a}
D: {type: URLTest, all: [a, b], now: b, fixed: b}
E: {type: URLTest, all: [a, b], now: b, fixed: ''}
F: {type: Selector, all: [a, b], now: b}
H: {type: Selector, all: [COMPATIBLE], now: COMPATIBLE}
b: {type: Shadowsocks}
)");
    std::string resets;
    for (auto const& [group, node] : choices_of_other_profiles(remembered("A/gone, B/b"), defaults, now))
        resets += fmt::format("{}/{} ", group, node.value_or("-"));
    EXPECT_EQ(resets, "A/a C/b D/- F/a GLOBAL/A ");

    auto const in_use = defaults_in_use(defaults, now);
    EXPECT_EQ(fmt::format("{}", fmt::join(in_use | std::views::values, ",")), "a,b,a,") << "of A, C, F and H";
    auto const loaded = proxies(R"(
A: {type: Selector, all: [b, a], now: a}
C: {type: Selector, all: [a, b], now: a}
F: {type: Selector, all: [a, b, later], now: a}
H: {type: Selector, all: [a, b], now: b}
)");
    std::string unchosen;
    for (auto const& [name, group] : loaded.proxies)
        if (uses_default(name, group, in_use)) unchosen += name.str();
    EXPECT_EQ(unchosen, "AFH") << "C's node was chosen in a panel";
}

TEST(SelectedNodesPlan, KnowsWhatIsMissing) {
    auto now = proxies("{G: {type: Selector, all: [a, b], now: a}, H: {type: Selector}}");
    EXPECT_FALSE(plan_needs_confirmation(remembered("G/a, G/b, H/"), now));
    for (auto records : {"G/c", "H/a", "I/a"})
        EXPECT_TRUE(plan_needs_confirmation(remembered(records), now)) << records;

    AppliedActivations const applied{{"G", "a"}};
    EXPECT_FALSE(activation_not_yet_applied(applied, {"G", "a"}));
    EXPECT_TRUE(activation_not_yet_applied(applied, {"G", "b"}));
    EXPECT_TRUE(activation_not_yet_applied(applied, {"H", "a"}));
}

TEST(SelectedNodesPlan, FindsABetterNodeForGlobalMode) {
    auto pick = [](std::string_view members, std::string_view now = "DIRECT") {
        return pick_global_mode_node(proxies(fmt::format(R"(
            GLOBAL: {{type: Selector, now: {}, all: [{}]}}
            Proxy: {{type: Selector, hidden: true}}
            Auto: {{type: URLTest}}
            node1: {{type: Vmess}})",
                                                         now, members)));
    };
    EXPECT_EQ(pick("DIRECT, REJECT, Proxy, node1, Auto"), "Auto");
    EXPECT_EQ(pick("DIRECT, node1", "REJECT"), "node1");
    EXPECT_EQ(pick("DIRECT, REJECT"), std::nullopt);
    EXPECT_EQ(pick("Auto", "node1"), std::nullopt);
    EXPECT_EQ(pick_global_mode_node({}), std::nullopt);
}

}  // namespace
}  // namespace tolmo
