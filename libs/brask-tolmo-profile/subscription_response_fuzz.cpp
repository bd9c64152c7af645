// The input is an address, header lines, an empty line and a body. No header fails a sound body, what is taken
// from them is fit to be stored and shown, and a refusal doesn't repeat the word SECRET from the body.
#include "base/text_checks.h"
#include "base/utf8.h"
#include "base/white_space.h"
#include "brask-tolmo-profile/subscription_response.h"
#include "data/yaml.h"
#include "http/charset.h"
#include "tests/support/fuzz.h"

namespace tolmo::fuzz {
namespace {

// The body is a `proxies` key without a value, which the parser accepts, so a failure here comes
// from the address or the headers.
void check_headers(http::Url const& url, http::Headers const& headers) {
    auto const parsed = parse_subscription_response(url, headers, "proxies:");
    expect(parsed.ok(), "a header fails the response");
    if (auto const& name = parsed->file_name) {
        expect(!find_invalid_utf8(*name) && !is_blank(*name), "bad name: " + *name);
        // The name must survive the YAML writer and reader as text, even if it is `null` or `1`. A
        // failed read gives an empty Value, which equals no name.
        expect(read_yaml(write_yaml(Value(*name))).value_or({}) == Value(*name), "can't be stored: " + *name);
    }
    if (auto const& home = parsed->home)
        expect((home->starts_with("http://") || home->starts_with("https://")) && is_visible_ascii(*home),
               "bad home page: " + *home);
    // Hours times 60 leave no remainder, but a product wrapped once at 2^64 would, since 2^64
    // leaves 16. The first seed's 307445734561825860 hours still fit: they make
    // 18446744073709551600 minutes, 15 below the largest value.
    expect(parsed->update_interval.value_or(0) % 60 == 0, "the interval has overflowed");
}

void check_body(std::string const& text) {
    expect(!find_invalid_utf8(text), "the decoded body is not UTF-8");
    auto const parsed = parse_subscription_response({}, {}, text);
    if (!parsed) return expect(!parsed.failure().full().contains("SECRET"), parsed.failure().full());
    // `data` is a view into `text` without the byte order marks at its front, so it has to be a
    // suffix.
    expect(text.ends_with(parsed->data) && read_core_yaml(parsed->data),
           "accepted, but unreadable:\n" + text);
}

}  // namespace

std::vector<std::string> seeds() {
    using namespace std::string_literals;
    // The last seed needs its `s` suffix, or the string would end at the first zero byte. Its
    // literal is split after `\xFE` because the escape would take in the following `a` as a hex
    // digit.
    return {
        "https://a.example/my%20sub?b\n"
        "X-Subscription-Userinfo: upload=1.5e9; download=+20; total=18446744073709551615; expire=1700000000\n"
        "Profile-Update-Interval: 307445734561825860\n"
        "Profile-Web-Page-Url: https://b.example/a b\n\n"
        "\uFEFFproxies: [&a {name: SECRET}, {<<: *a}]",

        "http://a.example/\n"
        R"(Content-Disposition: attachment; filename="a;\"b\""; filename*=UTF-8'en'%E9%A6%99)"
        "\nContent-Type: text/plain; charset=\"gbk\"\n\n"
        "proxy-providers: {\xCF\xE3: !SECRET 1}",

        "http://a.example/%FF\nContent-Type: a/b;charset=windows-1252\n\n{SECRET: 1, SECRET: *SECRET}",
        "http://a.example/\nContent-Disposition: inline; filename=a\n\n\xFF\xFE"
        "a\0:\0"s,
    };
}

void check(std::string_view input) {
    auto head = take_until(input, "\n\n");
    auto url = http::parse_url(take_until(head, "\n")).value_or({});
    if (url.scheme != "http" && url.scheme != "https") url = {};  // never requested, and may lack a host
    http::Headers headers;
    while (!head.empty()) {
        auto line = take_until(head, "\n");
        auto const name = take_until(line, ": ");
        headers.push_back({std::string(name), std::string(line)});
    }
    check_headers(url, headers);
    // The headers serve twice: here they also guide the decoding to the UTF-8 that check_body
    // expects.
    check_body(http::decode_text(headers, std::string(input)));
}

}  // namespace tolmo::fuzz
