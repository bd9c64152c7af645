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
    auto const proxies = "[x, {name: C, dialer-proxy: B}, {name: B}, {name: A}, {name: B, dialer-proxy: A}]";
    EXPECT_THAT(chain(proxies, "C"), ElementsAre("A", "B", "C"));
    EXPECT_THAT(chain(proxies, "A"), IsEmpty());
    EXPECT_THAT(chain(proxies, "gone"), IsEmpty());
    EXPECT_THAT(chain("[{name: B, dialer-proxy: gone}]", "B"), ElementsAre("B"));
    EXPECT_THAT(chain("[{name: B, dialer-proxy: 5}, {name: 6}]", "B"), ElementsAre("?", "B"));
}

TEST(ProxyChain, EndsInACircle) {
    EXPECT_THAT(chain("[{name: A, dialer-proxy: B}, {name: B, dialer-proxy: A}]", "A"),
                ElementsAre("B", "A"));
    EXPECT_THAT(chain("[{name: A, dialer-proxy: A}]", "A"), ElementsAre("A"));
}

// The proxies after one chain follows another, and what "A" etc. are dialled through.
TEST(ProxyChain, TakesTheOneBeforeBackButNotTheLinksOfTheProfile) {
    IRuntime runtime{.config = *read_yaml("proxies: [x, {name: A}, {name: B, dialer-proxy: Own}, {name: C}, "
                                          "!t {name: D, dialer-proxy: Own}, {name: Own}, {name: 5}]")
                                    .take()
                                    .mapping()};
    auto dialers_after = [&](std::string_view chain) {
        auto const set = set_proxy_chain(runtime, read_yaml(chain).take());
        if (!set) return set.failure().message();
        std::string links;
        for (auto const& proxy : *(*runtime.config)["proxies"].list())
            if (auto const& dialer = proxy.untagged()["dialer-proxy"]; !dialer.is_null())
                links += fmt::format("{}<{} ", write_json(proxy.untagged()["name"]), write_json(dialer));
        return links;
    };
    constexpr auto profile = R"("B"<"Own" "D"<"Own" )";
    EXPECT_EQ(dialers_after("[A, B, C]"), R"("B"<"A" "C"<"B" "D"<"Own" )");
    EXPECT_EQ(dialers_after("[C, D, 5]"), R"("B"<"Own" "D"<"C" 5<"D" )");
    EXPECT_EQ(runtime.chain->names.size(), 3);
    for (auto none : {"~", "A", "[]", "[A]", "[B]"}) EXPECT_EQ(dialers_after(none), profile) << none;
    EXPECT_THAT(dialers_after("[A, gone, B]"), testing::HasSubstr("gone can't be part of a chain"));
}

}  // namespace
}  // namespace tolmo
