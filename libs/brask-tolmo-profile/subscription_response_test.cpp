/*
 * Checks which bodies count as a configuration, with which words the others are refused, and what
 * is made of the headers and the address. The header tests go through parse(), which supplies a
 * body that passes, so that the headers and the address alone decide the outcome. The body tests
 * pass an empty address and no headers, and compare either the outermost message, through
 * refusal(), or the full text of the failure.
 */
#include "brask-tolmo-profile/subscription_response.h"

#include <gmock/gmock.h>

namespace tolmo {
namespace {

using testing::StartsWith;

// Takes the result unchecked, so the address must be valid. The returned `data` views the literal
// here, which lives as long as the program.
ParsedSubscription parse(http::Headers const& headers, std::string_view url = "https://host/") {
    return parse_subscription_response(http::parse_url(url).take(), headers, "proxies:").take();
}

// Gives the outermost message, without the causes below it, or an empty text if the body is
// accepted.
std::string refusal(std::string_view body) {
    auto parsed = parse_subscription_response({}, {}, body);
    return parsed ? "" : parsed.failure().message();
}

TEST(SubscriptionResponse, HoldsAConfigurationWithProxies) {
    constexpr auto invalid = "the remote profile data is invalid yaml";
    constexpr auto missing = "profile does not contain `proxies` or `proxy-providers`";
    for (auto [body, problem] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
             {"proxies: null", ""},
             {"proxy-providers: {}\nextra: [&a {b: 1}, *a]", ""},
             {"", missing},
             {"# nothing", missing},
             {"---", missing},
             {"Proxies: []", missing},
             {"proxy-groups: []\nproxies: []", ""},
             {"rules: ['MATCH,DIRECT']", ""},
             {"null", invalid},
             {"no such user", invalid},
             {"[]", invalid},
             {"proxies: []\n---\na: [", ""},
             {"<!DOCTYPE html>\n<p>Your plan has expired", "this is a web page, not a profile"},
             {"\nss://YQ@a.example:1#a\nvmess://e30=", "this is a list of links, not a profile"},
             {"STATUS=2 GB: 3 days\nss://YQ@a.example:1#a", "this is a list of links, not a profile"},
             {"pac: |\n  http://a.example", missing},
             {"trojan://x@a.example:1#a: b", "this is a list of links, not a profile"},
             {"c3M6Ly9ZUUBhLmV4YW1wbGU6MSNhCnZtZXNzOi8vZTMw\nPQ", "this is a list of links, not a profile"},
             {"c3Vic2NyaXB0aW9u", invalid},
             {"proxies: [", invalid},
             {"proxies: [{name: a, udp: true, udp: true}]", invalid},
             {"proxies: [{<<: 1}]", invalid},
         })
        EXPECT_EQ(refusal(body), problem) << body;
    // Deep nesting has to end in an ordinary refusal, not in an exhausted stack.
    EXPECT_EQ(refusal("proxies: " + std::string(100'000, '[')), invalid);

    // Both byte order marks go, as the parser strips them in a loop. The empty address has no
    // host, so there isn't even a fallback for the name.
    auto parsed = parse_subscription_response({}, {}, "\uFEFF\uFEFFproxies: []").take();
    EXPECT_EQ(parsed.data, "proxies: []");
    EXPECT_FALSE(parsed.extra || parsed.update_interval || parsed.file_name || parsed.home);
}

// Two million lines, so that a step whose cost grows with the square of their number would show.
TEST(SubscriptionResponse, IsRefusedQuicklyWhateverItsLength) {
    std::string lines;
    while (lines.size() < 4'000'000) lines += "a\n";
    EXPECT_FALSE(parse_subscription_response({}, {}, lines));
}

// A duplicate key, an unknown anchor and a text that is no mapping. It looks at full() because the
// reader's words are among the causes, which message() leaves out.
TEST(SubscriptionResponse, IsNotQuotedInItsRefusal) {
    for (auto body : {"{SECRET: 1, SECRET: 2}", "proxies: *SECRET", "no such token SECRET"})
        EXPECT_THAT(parse_subscription_response({}, {}, body).failure().full(),
                    testing::Not(testing::HasSubstr("SECRET")));
}

TEST(SubscriptionResponse, TellsTrafficAndExpiry) {
    auto extra = [](std::string name, std::string value) {
        auto parsed = parse({{"Date", "now"}, {std::move(name), std::move(value)}});
        return parsed.extra ? write_json(*parsed.extra) : "none";
    };
    auto json = [](auto... figures) {
        return fmt::format(R"({{"upload":{},"download":{},"total":{},"expire":{}}})", figures...);
    };
    constexpr auto name = "Subscription-Userinfo";
    EXPECT_EQ(extra(name, "upload=1.5e3; download=20; total=100; expire="), json(1500, 20, 100, 0));
    EXPECT_EQ(extra(name, "upload=x;upload=+7;download=-1;total=5000.0"), json(7, 0, 5000, 0));
    // Keys are compared exactly, so `Upload` and `download ` don't count. The total is the largest
    // 64-bit number; the expiry is one more, which also fails the floating-point limit of 2^64 and
    // becomes 0.
    EXPECT_EQ(extra(name, "Upload=1;download =2;total=18446744073709551615;expire=18446744073709551616"),
              json(0, 0, 18446744073709551615U, 0));
    EXPECT_EQ(extra(name, "upload=1e400;download=1.9;total=1;"), json(0, 1, 1, 0));
    // One byte outside visible ASCII voids all figures, yet the header still counts as present:
    // zeros, not "none".
    EXPECT_EQ(extra(name, "upload=1;\x80"), json(0, 0, 0, 0));
    EXPECT_EQ(extra("x-subscription-userinfo", ""), json(0, 0, 0, 0));
    EXPECT_EQ(extra("xsubscription-userinfo", "upload=1"), "none");
}

TEST(SubscriptionResponse, TellsHowOftenToAskAgain) {
    auto minutes = [](std::string hours) {
        return parse({{"profile-update-interval", std::move(hours)}}).update_interval;
    };
    EXPECT_EQ(minutes("24"), 1440u);
    // The last one is a valid number of hours, but overflows when multiplied by 60.
    for (auto hours : {"24h", "1.5", "", "-1", " 1", "18446744073709551615"})
        EXPECT_FALSE(minutes(hours)) << hours;
}

TEST(SubscriptionResponse, TellsItsHomePage) {
    auto home = [](std::string url) { return parse({{"profile-web-page-url", std::move(url)}}).home; };
    EXPECT_EQ(home(" HTTPS://EXAMPLE.com"), "https://example.com/");
    for (auto url : {"ftp://example.com", "javascript:alert(1)", "example.com", "https://\xe4"})
        EXPECT_FALSE(home(url)) << url;
}

TEST(SubscriptionResponse, SuggestsAName) {
    auto name = [](std::string disposition) {
        return parse({{"content-disposition", std::move(disposition)}}, "https://host/a/my%20sub%FF.yaml?b")
            .file_name;
    };
    EXPECT_EQ(name(R"(attachment; filename=HK; FileName*=UTF-8''%E9%A6%99%E6%B8%AF)"), "香港");
    // `%E9` alone is not valid UTF-8, so the plain name is used: the first `filename`, whose
    // quoted semicolon doesn't end it.
    EXPECT_EQ(name(R"(attachment; filename*=%E9; filename="a;\"b\" c"; filename=d)"), R"(a;"b" c)");
    EXPECT_EQ(name(R"(filename*=a%zz%20b)"), "a%zz b");
    // These fall back to the address, where `%FF` becomes U+FFFD. In the last one the backslash
    // skips past the end of the text, which must still end the search.
    for (auto unusable : {"attachment", "filename=\" \"; filename*=''", "filename=\xff", R"(a="\)"})
        EXPECT_EQ(name(unusable), "my sub\uFFFD.yaml") << unusable;
    // Of 5005 characters the first 70 and the last 30 remain; the latter are 25 times `x` and
    // `.yaml`.
    EXPECT_EQ(name(fmt::format("filename={:x<5000}.yaml", "")), fmt::format("{0:x<70}…{0:x<25}.yaml", ""));
}

// The UUID has 36 characters and 12 changes between letters and digits; 12 * 4 > 36 makes it a
// token. `my-subscription-2025` has 20 characters and one change, so it stays a name. `%2F` is
// decoded before the path is split, which keeps the part before it out of the name.
TEST(SubscriptionResponse, IsNotNamedByAToken) {
    for (auto [path, name] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
             {"", "a.example"},
             {"/", "a.example"},
             {"/s/aB3xK9", "a.example"},
             {"/s/my-nodes", "a.example"},
             {"/api/v1.2", "a.example"},
             {"/s/eyJhbGciOi.eyJzdWIi.SflKxwRJ", "a.example"},
             {"/s/550e8400-e29b-41d4-a716-446655440000.yaml", "a.example"},
             {"/s/Xk93bQz7LmP2vT5w.yaml", "a.example"},
             {"/aB3xK9/.yaml", "a.example"},
             {"/aB3xK9%2Fnodes.yaml", "nodes.yaml"},
             {"/aB3xK9/my-subscription-2025.yaml?token=x", "my-subscription-2025.yaml"},
             {"/%E9%A6%99%E6%B8%AF.TXT", "香港.TXT"},
         })
        EXPECT_EQ(parse({}, fmt::format("https://me:x@a.example:8443{}", path)).file_name, name) << path;
}

}  // namespace
}  // namespace tolmo
