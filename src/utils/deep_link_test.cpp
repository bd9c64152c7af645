#include "utils/deep_link.h"

#include <gmock/gmock.h>

#include "http/encoding.h"

namespace tolmo {
namespace {

std::string const plain = "https://a.example/sub?token=1&name=x";
std::string const encoded = http::percent_encode(plain);

std::optional<DeepLinkImport> parsed(std::string const& link) {
    return parse_deep_link(*http::parse_url(link));
}

TEST(DeepLink, YieldsAddressAndName) {
    auto const twice = http::percent_encode(encoded);
    struct {
        std::string query, url;
        std::optional<std::string> name;
    } const cases[] = {
        {"url=" + encoded + "&name=B", plain, "B"},
        {"url=" + plain + "&name=B", plain + "&name=B", "x"},
        {"name=B&url=" + encoded, plain, "B"},
        {"url=" + encoded, plain, std::nullopt},
        {"url=", "", std::nullopt},
        {"url=word", "word", std::nullopt},
        {"url=" + twice + "&name=", plain, ""},
        {"url=" + http::percent_encode(twice), encoded, std::nullopt},
        {"name=a+%E6%B8%85%FF&url=a&url=b", "a&url=b", "a 清\uFFFD"},
        {"url=https://a.example/x#y", "https://a.example/x", std::nullopt},
        {fmt::format("name={:x<5000}&url={}", "", encoded), plain, fmt::format("{0:x<70}…{0:x<30}", "")},
    };
    for (auto const& [query, url, name] : cases) {
        for (auto const* start : {"brask://install-config?", "BRASK-Tolmo:?"}) {
            auto import = parsed(start + query);
            ASSERT_TRUE(import) << start << query;
            EXPECT_EQ(import->url, url) << query;
            EXPECT_EQ(import->name, name) << query;
        }
    }
}

TEST(DeepLink, YieldsNothingWithoutOurSchemeAndTheKey) {
    for (auto const* link : {"brask://x", "brask://x?a=b", "brask://x?curl=a", "brask://x?URL=a",
                             "braskx://x?url=a", "tolmo://x?url=a"})
        EXPECT_FALSE(parsed(link)) << link;
}

TEST(DeepLink, IsLoggedWithoutAnyPartOfItsAddress) {
    EXPECT_EQ(mask_deep_link("brask://x?name=a&url=https://me:pass&word@host/"),
              "brask://x?name=***&url=***");
}

}  // namespace
}  // namespace tolmo
