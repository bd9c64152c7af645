/*
 * Reads socket addresses from text and writes them back, so that one table checks both what is
 * accepted and the normal form that results.
 */
#include "platform/address.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(SocketAddress, IsReadAndWritten) {
    struct {
        std::string_view text;
        // None where parsing must fail, otherwise what text() must give: "[0:0::1]:080" comes back
        // as "[::1]:80", with its zeros shortened and the port without its leading zero.
        std::optional<std::string> normal;
    } const cases[] = {
        {"127.0.0.1:9097", "127.0.0.1:9097"},
        {"0.0.0.0:0", "0.0.0.0:0"},
        {"[0:0::1]:080", "[::1]:80"},
        {"[fe80::1%2]:80", "[fe80::1%2]:80"},
        {"::1:80", std::nullopt},
        {"[127.0.0.1]:80", std::nullopt},
        {"127.0.0.1%1:80", std::nullopt},
        {"127.0.0.1:65536", std::nullopt},
        {"127.0.0.1:+80", std::nullopt},
        {"127.0.0.1:", std::nullopt},
        {"localhost:80", std::nullopt},
        {"127.0.0.1", std::nullopt},
        {"", std::nullopt},
    };
    for (auto const& [text, normal] : cases) {
        auto address = SocketAddress::parse(text);
        EXPECT_EQ(address ? std::optional(address->text()) : std::nullopt, normal) << text;
    }
    EXPECT_TRUE(SocketAddress::parse("[::]:80")->ip.is_unspecified());
    EXPECT_FALSE(SocketAddress::parse("[::1]:80")->ip.is_unspecified());
}

}  // namespace
}  // namespace tolmo
