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
    for (auto [text, shown] : std::initializer_list<std::pair<std::string_view, std::string>>{
             {"host/sub?token=secret", "host/sub?token=***"},
             {"me@a-long-name.provider.example/sub", "***@a-long-name.provider.example/sub"},
             {"a-long-name.provider.example/0123456789abcdef0", "a-long-name.provider.example/***"},
             {"0123456789abcdef0123456789abcdef", "***"},
             {"https%3A%2F%2Fa.example%2Fsub%3Ftoken%3Dsecret", "***"},
         })
        EXPECT_EQ(parse_subscription_url(text).failure().message(),
                  "failed to parse subscription URL: relative URL without a base, input: " + shown);
}

TEST(SubscriptionUrl, IsMaskedHoweverItIsSpelled) {
    for (auto text : {"https:/me:pass@host/sub&token=abc", "https://me:pass@host\\sub&token=abc#?"})
        EXPECT_EQ(mask_subscription_url(text), "https://***@host/sub&token=***");
}

}  // namespace
}  // namespace tolmo
