#include "http/web_page.h"

#include <gtest/gtest.h>

namespace tolmo::http {
namespace {

TEST(WebPage, HasAWebAddress) {
    struct {
        std::string_view text;
        std::optional<std::string> normal;
    } const cases[] = {
        {" https://Example.com/a?b#c\n", "https://example.com/a?b#c"},
        {"HTTP://example.com:8080", "http://example.com:8080/"},
        {"https://example.com/a b/香", "https://example.com/a%20b/%E9%A6%99"},
        {"http://[::1]/", "http://[::1]/"},
        {"www.example.com", std::nullopt},
        {"ftp://example.com", std::nullopt},
        {"javascript:alert(1)", std::nullopt},
        {"file:///etc/passwd", std::nullopt},
        {"https://", std::nullopt},
        {"", std::nullopt},
    };
    for (auto const& [text, normal] : cases) EXPECT_EQ(normalize_web_page_url(text), normal) << text;
}

}  // namespace
}  // namespace tolmo::http
