#include "http/url.h"

#include <gtest/gtest.h>

namespace tolmo::http {
namespace {

TEST(Url, ReadsAddressesAsBrowsersDo) {
    for (auto [text, expected] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
             {" HTTPS://Example.COM:443/a/../清单 1?x='1'#<t>\n",
              "https://example.com/%E6%B8%85%E5%8D%95%201?x=%271%27#%3Ct%3E"},
             {"http:\\\\host\\a\\%2e%2E\\b/.", "http://host/b/"},
             {"https://me:p@ss:word@host:8443", "https://me:p%40ss%3Aword@host:8443/"},
             {"https://快猫.com/", "https://xn--66t914b.com/"},
             {"http://0x7f.1/", "http://127.0.0.1/"},
             {"http://0300.0250.257/", "http://192.168.1.1/"},
             {"http://1.2.3.4.example./", "http://1.2.3.4.example./"},
             {"http://[1:0:0:2:0:0:0:3]:80/", "http://[1:0:0:2::3]/"},
             {"http://[::ffff:1.2.3.4]/", "http://[::ffff:102:304]/"},
             {"http://%65xample.com/%7Euser%zz", "http://example.com/%7Euser%zz"},
             {"brask://install-config?url=https%3A%2F%2Fhost%2Fsub&name=a b",
              "brask://install-config?url=https%3A%2F%2Fhost%2Fsub&name=a%20b"},
             {"brask:import'x", "brask:import'x"},
             {"brask:/.//a", "brask:/.//a"},
             {"file://LocalHost/etc/../tmp", "file:///tmp"},
         }) {
        auto url = parse_url(text);
        ASSERT_TRUE(url.ok()) << text << ": " << url.failure().full();
        EXPECT_EQ(url->text(), expected);
    }
    std::string dots = "http://a/";  // once took minutes to parse
    while (dots.size() < 2'000'000) dots += "%2e";
    EXPECT_EQ(parse_url(dots).take().text(), dots);
}

TEST(Url, RefusesWhatIsNone) {
    for (auto [text, why] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
             {"", "relative URL without a base"},
             {"host/path", "relative URL without a base"},
             {"1http://host", "relative URL without a base"},
             {"https://", "empty host"},
             {"https://me@/", "empty host"},
             {"https://:80/", "empty host"},
             {"https://host:65536/", "invalid port number"},
             {"https://host:80a/", "invalid port number"},
             {"https://a b/", "invalid character in the host name"},
             {"https://a%00b/", "invalid character in the host name"},
             {"https://a%2Fb/", "invalid character in the host name"},
             {"https://é%00.host/", "invalid character in the host name"},
             {"https://a／b/", "invalid character in the host name"},
             {"https://1.2.3.256/", "invalid IPv4 address"},
             {"https://1.2.3.4.5/", "invalid IPv4 address"},
             {"https://[::1/", "invalid IPv6 address"},
             {"https://[::1%eth0]/", "invalid IPv6 address"},
             {"https://\xFF/", "invalid international domain name"},
         }) {
        auto url = parse_url(text);
        ASSERT_FALSE(url.ok()) << text << " -> " << url->text();
        EXPECT_EQ(url.failure().message(), why) << text;
    }
}

}  // namespace
}  // namespace tolmo::http
