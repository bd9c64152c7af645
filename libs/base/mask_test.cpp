#include "base/mask.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

using Cases = std::initializer_list<std::pair<std::string_view, std::string_view>>;

TEST(Mask, HidesTheSecretsOfAnAddress) {
    for (auto [url, masked] : Cases{
             {"https://host/api/0123456789abcdef0123456789abcdef/sub?token=secret&flag=1&raw",
              "https://host/api/***/sub?token=***&flag=***&raw"},
             {"https://a.host.with.a.long.name:8443", "https://a.host.with.a.long.name:8443"},
             {"https://me:p@ss@host/", "https://***@host/"},
             {"http://h//subscribe/v1/abcdefghijklmnopq#x", "http://h//subscribe/v1/***"},
             {"http://h/f00dab/aBcDeFgH/link/Direct", "http://h/***/***/link/Direct"},
             {"http://a&b@h/sub&token=x&y=z", "http://***@h/sub&token=***&y=***"},
             {"http://h?", "http://h?"},
             {"http://h/sub?0123456789abcdefg&raw", "http://h/sub?***&raw"},
             {"http://h?=x&key=&a=b=c", "http://h?=***&key=***&a=***"},
             {"no address, however long it is", "no address, however long it is"},
             {"a/0123456789abcdefg?b=c", "a/0123456789abcdefg?b=***"},
             {"", ""},
         })
        EXPECT_EQ(mask_url(url), masked);
}

TEST(Mask, FindsAddressesInsideAText) {
    for (auto [text, masked] : Cases{
             {"nothing", "nothing"},
             {"error for url (https://h/?token=x): 'http://h/?a=b', \"https://u:p@h\"",
              "error for url (https://h/?token=***): 'http://h/?a=***', \"https://***@h\""},
             {"https://h/?a=b\u00a0https://h/?a=b\u3000[http://h/?a=b] end",
              "https://h/?a=***\u00a0https://h/?a=***\u3000[http://h/?a=***] end"},
         })
        EXPECT_EQ(mask_urls_in_text(text), masked);

    std::string many;
    while (many.size() < 1'000'000) many += "http://a https://b ";
    EXPECT_EQ(mask_urls_in_text(many), many);  // in no time, since a profile can bring it
}

}  // namespace
}  // namespace tolmo
