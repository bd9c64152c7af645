/*
 * Checks chaining both ways on small YAML lists: the hops that existing links give, and the links
 * that a wanted chain writes. The helpers reduce a result to names in order or to one string of
 * links, so an expectation shows the whole outcome.
 */
#include "config/proxy_chain.h"

#include <gmock/gmock.h>

#include "data/json.h"
#include "data/yaml.h"

namespace tolmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<std::string> chain(std::string_view proxies, std::string_view exit_node) {
    std::vector<std::string> names;
    for (auto const& proxy : proxy_chain_to(*read_yaml(proxies).take().list(), exit_node))
        names.push_back(proxy["name"].text() ? proxy["name"].text()->str() : "?");
    return names;
}

TEST(ProxyChain, LeadsToTheExitNode) {
    // The bare x is no mapping and has to be skipped. B comes twice, and the one with a dialer is
    // followed although the other stands first.
    auto const proxies = "[x, {name: C, dialer-proxy: B}, {name: B}, {name: A}, {name: B, dialer-proxy: A}]";
    EXPECT_THAT(chain(proxies, "C"), ElementsAre("A", "B", "C"));
    EXPECT_THAT(chain(proxies, "A"), IsEmpty());
    EXPECT_THAT(chain(proxies, "gone"), IsEmpty());
    // A link that leads nowhere still counts as a link, so B is listed alone.
    EXPECT_THAT(chain("[{name: B, dialer-proxy: gone}]", "B"), ElementsAre("B"));
    // The dialer 5 finds the proxy named 6, as neither name is text.
    EXPECT_THAT(chain("[{name: B, dialer-proxy: 5}, {name: 6}]", "B"), ElementsAre("?", "B"));
}

TEST(ProxyChain, EndsInACircle) {
    EXPECT_THAT(chain("[{name: A, dialer-proxy: B}, {name: B, dialer-proxy: A}]", "A"),
                ElementsAre("B", "A"));
    EXPECT_THAT(chain("[{name: A, dialer-proxy: A}]", "A"), ElementsAre("A"));
}

TEST(ProxyChain, LinksOnlyItsOwnNodesAndOnlyIfAllAreThere) {
    Mapping const profile =
        *read_yaml(
             "proxies: [x, {name: A, dialer-proxy: B}, {name: B, dialer-proxy: Own}, {name: C}, "
             "!t {name: D, dialer-proxy: Own}, {name: Own}, {name: 5}]")
             .take()
             .mapping();
    // Builds a fresh runtime from the profile for each chain and writes a link as proxy<dialer, so
    // "D"<"C" means that D is dialled through C.
    auto const dialers_with = [&](std::string_view chain) {
        IRuntime runtime{.config = profile, .chain = ProxyChain{*read_yaml(chain).take().list()}};
        link_proxy_chain(runtime);
        std::string links = runtime.chain->missing ? *runtime.chain->missing + " is missing: " : "";
        for (auto const& proxy : *(*runtime.config)["proxies"].list())
            if (auto const& dialer = proxy.untagged()["dialer-proxy"]; !dialer.is_null())
                links += fmt::format("{}<{} ", write_json(proxy.untagged()["name"]), write_json(dialer));
        return links;
    };
    // D gives up its link to Own for one to C, while A and B, which aren't in the chain, keep
    // theirs.
    EXPECT_EQ(dialers_with("[C, D, 5]"), R"("A"<"B" "B"<"Own" "D"<"C" 5<"D" )");
    // A has been dialled through B, which would be a circle.
    EXPECT_EQ(dialers_with("[A, B]"), R"("B"<"A" "D"<"Own" )");
    EXPECT_EQ(dialers_with("[A, gone, B]"), R"(gone is missing: "A"<"B" "B"<"Own" "D"<"Own" )");

    // A tagged proxy and one named by a number can be chained, too.
    EXPECT_TRUE(check_proxy_chain(profile, List::of("D", 5)));
    EXPECT_FALSE(check_proxy_chain(profile, List::of("A", "gone")));
    EXPECT_FALSE(check_proxy_chain(profile, List::of("A", "B", "A")));
}

}  // namespace
}  // namespace tolmo
