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

TEST(ProxyChain, IsReplaced) {
    auto after = [](std::string_view chain) {
        auto proxies = *read_yaml(
                            "[x, {name: D, dialer-proxy: A, port: 1, tls: true}, {name: A}, !t {name: T}, "
                            "{name: B, dialer-proxy: D}, {name: B}, {name: 5, dialer-proxy: null}]")
                            .take()
                            .list();
        set_proxy_chain(proxies, read_yaml(chain).take());
        return write_json(Value(proxies));
    };
    constexpr auto none = R"(["x",{"name":"D","tls":true,"port":1},{"name":"A"},{"!t":{"name":"T"}},)";
    EXPECT_EQ(after("[A, B, gone, 5]"),
              fmt::format(
                  R"({}{{"name":"B","dialer-proxy":"A"}},{{"name":"B"}},{{"name":5,"dialer-proxy":"gone"}}])",
                  none));
    for (auto chain : {"~", "A", "[A]", "[A, T, ~]"})
        EXPECT_EQ(after(chain), fmt::format(R"({}{{"name":"B"}},{{"name":"B"}},{{"name":5}}])", none))
            << chain;
}

}  // namespace
}  // namespace tolmo
