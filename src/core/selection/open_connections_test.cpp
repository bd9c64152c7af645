/*
 * Checks the two decisions behind ending connections: whether one is misrouted, and whether it
 * stays within the local network. Both take plain data, so no core is needed, only groups read
 * from YAML and connections with the few fields that matter.
 */
#include "core/selection/open_connections.h"

#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include "data/yaml.h"

namespace tolmo {
namespace {

TEST(OpenConnections, AreMisroutedIfTheirGroupsLeadElsewhere) {
    // Dead uses b although a is fixed, so it counts as choosing by itself, like Fast. Fixed does
    // use its fixed node, so an earlier one no longer counts there.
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
        bool is_misrouted;
    };
    // `way.back()` is passed as `rest`, so the last rule agrees in each row, and only the mode and
    // the groups decide. With b, Fast, Main, for example, Fast leads to b, but Main uses a and not
    // Fast. DIRECT is accepted as a member of Spread, which balances load, but not as an earlier
    // node of Fast.
    for (auto const& [mode, way, rule, expected] : std::initializer_list<Case>{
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
        EXPECT_EQ(is_misrouted({.chains = way, .rule = rule}, groups, mode, way.back()), expected)
            << mode << " " << fmt::format("{}", fmt::join(way, " "));
    // The same way passes in the table, where no group is given as just chosen.
    EXPECT_TRUE(is_misrouted({.chains = {"a", "Fast"}}, groups, "rule", "", "Fast")) << "was just chosen in";
    // Main still uses a, so only the comparison of `rest` with the outermost group can tell.
    EXPECT_TRUE(is_misrouted({.chains = {"a", "Main"}, .rule = "Match"}, groups, "rule", "Fast"))
        << "the last rule leads elsewhere now";
    // It must be TCP, since UDP may lack a rule in the mode "rule" too. A local destination would
    // also keep it from counting.
    EXPECT_TRUE(is_misrouted({.metadata = {.network = corelink::NetworkType::tcp}, .chains = {"DIRECT"}},
                             groups, "rule", "Main"))
        << "was made in the mode \"direct\"";
    corelink::ConnectionMetaData const inner{.type = corelink::InboundType::Inner};
    EXPECT_FALSE(is_misrouted({.metadata = inner, .chains = {"a", "Main"}}, groups, "global", ""))
        << "the core dials a node through it, whatever the mode";
    // The exemption is from the check of the mode only: Main uses a, not DIRECT, so the check of
    // the groups still applies.
    EXPECT_TRUE(is_misrouted({.metadata = inner, .chains = {"DIRECT", "Main"}}, groups, "global", ""));
}

TEST(OpenConnections, WithinTheLocalNetworkAreThoseThatEachProfileSendsThere) {
    struct Case {
        Text way, host, remote, destination;
        bool is_local;
    };
    // A name without a dot or with a local ending isn't a site's; site.example is, so its local
    // address doesn't count. Without a remote address the destination decides.
    for (auto const& [way, host, remote, destination, expected] : std::initializer_list<Case>{
             {"DIRECT", "", "192.168.1.5", "192.168.1.5", true},
             {"DIRECT", "printer", "192.168.1.5", "", true},
             {"DIRECT", "nas.local", "fd00::5", "", true},
             {"DIRECT", "nas.home.arpa", "192.168.1.5", "", true},
             {"DIRECT", "", "", "10.0.0.5", true},
             {"DIRECT", "", "93.184.215.14", "93.184.215.14", false},
             {"DIRECT", "site.example", "10.0.0.5", "", false},
             {"Tokyo", "", "192.168.1.5", "93.184.215.14", false},
         })
        EXPECT_EQ(
            is_local({.metadata = {.destination_ip = destination, .host = host, .remote_destination = remote},
                      .chains = {way}}),
            expected)
            << host.view() << " " << remote.view();
}

}  // namespace
}  // namespace tolmo
