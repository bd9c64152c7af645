#include "utils/subscription_url.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(SubscriptionUrl, MovesAStrayQueryWhereItBelongs) {
    for (auto [text, url] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
             {"https://host/sub&token=abc&name=a+b%26c", "https://host/sub?token=abc&name=a+b%26c"},
             {"https://host/sub&b", "https://host/sub?b="},
             {"https://host/a&b?c", "https://host/a&b?c"},
             {"https://host/sub?token=abc", "https://host/sub?token=abc"},
             {" https://host ", "https://host/"},
         })
        EXPECT_EQ(parse_subscription_url(text).take().text(), url);
}

TEST(SubscriptionUrl, KeepsSecretsOutOfFailures) {
    EXPECT_EQ(parse_subscription_url("host/sub?token=secret").failure().message(),
              "failed to parse subscription URL: relative URL without a base, input: host/sub?token=***");
}

}  // namespace
}  // namespace tolmo
