// The input is a link from a web page, or a pasted address. Reading it again changes nothing, an address
// survives the way through a link, and the word SECRET reaches no log line if it is a login or a query's value.
#include "base/text_checks.h"
#include "base/utf8.h"
#include "http/encoding.h"
#include "tests/support/fuzz.h"
#include "utils/deep_link.h"
#include "utils/subscription_url.h"

namespace tolmo::fuzz {
namespace {

constexpr std::string_view secret = "SECRET";

void expect_to_be_normal(http::Url const& url) {
    auto const text = url.text();
    expect(is_visible_ascii(text), "not encoded: " + text);
    auto const again = http::parse_url(text);
    expect(again && again->text() == text && again->host == url.host, "changes when read again: " + text);
}

void expect_to_survive_a_link(std::string const& address) {
    auto const link = http::parse_url("brask://install?name=a&url=" + http::percent_encode(address));
    expect(parse_deep_link(*link)->url == address, "a link changes " + address);
}

// `logged` is what the log gets of `input`, from which `address` was taken.
void expect_to_be_hidden(std::string_view input, std::string_view address, std::string const& logged) {
    auto const url = parse_subscription_url(address);
    if (!url || (url->scheme != "http" && url->scheme != "https")) return;
    if (input.find(secret) != input.rfind(secret)) return;  // the other one may stand in the open
    bool is_private = url->user.contains(secret) || url->password.contains(secret);
    for (auto const& [name, value] : http::parse_query(url->query.value_or("")))
        is_private |= value.contains(secret);
    expect(!is_private || !logged.contains(secret), fmt::format("{:?} is logged as {:?}", input, logged));
}

}  // namespace

std::vector<std::string> seeds() {
    return {
        "brask://install-config?url=https%3A%2F%2Fa.example%2Fsub%3Ftoken%3DSECRET&name=%E6%B8%85+a",
        "BRASK-Tolmo:?name=a&url=https://me:SECRET@a.example/sub?b=1&c#d",
        "brask://install?url=https%253A%252F%252Fa.example%252Fsub%2526token%253DSECRET",
        "brask://install?url=https://a.example/sub&token=SECRET",
        " HTTPS://SECRET@清单.example:443/a/%2e./../b\\c ",
        "http://0x7f.1:8080/sub&token=SECRET&b",
        "http://[::ffff:1.2.3.4]/?a='SECRET'",
        "a.example/sub?token=SECRET",
        "file://localhost/a",
        "mailto:/.//a",
    };
}

void check(std::string_view bytes) {
    auto const input = repair_utf8(bytes);  // as DeepLinks does
    expect(!find_invalid_utf8(mask_subscription_url(input)), "the mask cuts a character");
    expect_to_be_hidden(input, input, mask_subscription_url(input));

    auto const url = http::parse_url(input);
    if (!url) return;
    expect_to_be_normal(*url);
    auto const requested = http::parse_url(parse_subscription_url(input)->text());
    expect(requested && requested->host == url->host, "the repair of a query changes the host");
    if (url->scheme == "https") expect_to_survive_a_link(url->text());

    auto const import = parse_deep_link(*url);
    if (!import) return;
    expect(!find_invalid_utf8(import->url) && !find_invalid_utf8(import->name.value_or("")), "not UTF-8");
    expect_to_be_hidden(input, import->url, mask_deep_link(input));
}

}  // namespace tolmo::fuzz
