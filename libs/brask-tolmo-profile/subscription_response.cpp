#include "brask-tolmo-profile/subscription_response.h"

#include "base/ascii_lower.h"
#include "base/broken_line.h"
#include "base/number.h"
#include "base/shortened.h"
#include "base/text_checks.h"
#include "base/utf8.h"
#include "base/white_space.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-profile/errors.h"
#include "data/yaml.h"
#include "http/encoding.h"
#include "http/web_page.h"

namespace tolmo {

namespace {

constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";

// The reader quotes a duplicate key or an unknown anchor, and a server may repeat the address's token there.
Failure without_quoted_text(Failure const& failure) {
    auto text = failure.full();
    auto const first = text.find('"'), last = text.rfind('"');
    if (first < last) text.replace(first + 1, last - first - 1, "…");
    return retold(failure, std::move(text));
}

// Such as an archive or a picture.
bool is_binary(std::string_view text) {
    return std::ranges::any_of(
        text, [](unsigned char c) { return c < ' ' && c != '\t' && c != '\n' && c != '\r'; });
}

// A real configuration of 10 MB takes up to 100 MB. The core needs several times as much.
constexpr std::size_t most_bytes = 120 << 20;

// As the build will read it, or a refresh could replace a working profile by one that the build refuses.
Result<Mapping> read_configuration(std::string_view text) {
    auto read = read_core_yaml_within(most_bytes, text);
    if (!read) {
        bool const is_yaml = read.failure().find<BrokenLine>() && !is_binary(text);
        return without_quoted_text(read.failure())
            .with(Fault{is_yaml ? FaultKind::BrokenYaml : FaultKind::NoConfiguration});
    }
    auto const document = TRY(apply_merge_keys(read.take()));
    if (document.mapping()) return *document.mapping();
    // The reader's own words would quote the text, and an error page may repeat the address with its token.
    if (!read_yaml<Mapping>(text))
        return fail("the document is not a mapping").with(Fault{FaultKind::NoConfiguration});
    return Mapping();  // an empty text
}

Result<> check_configuration(std::string_view text) {
    auto document = read_configuration(text);
    // The core also takes groups and rules alone, such as those of a list of blocked sites.
    constexpr std::array keys = {"proxies", "proxy-providers", "proxy-groups", "rules"};
    if (document && std::ranges::any_of(keys, [&](auto key) { return document->contains(key); })) return {};
    if (auto const kind = recognise_foreign_text(text))
        return Failure(RemoteProfileError(remote_profile::Foreign{*kind})).with(fault_of(*kind));
    if (!document)
        return document.failure().context(
            RemoteProfileError(remote_profile::InvalidYaml{document.failure().full()}));
    return Failure(RemoteProfileError(remote_profile::MissingProviders()))
        .with(Fault{is_blank(text) ? FaultKind::SubscriptionRefused : FaultKind::NoConfiguration});
}

// Cuts off the part before the next separator.
std::string_view take_part(std::string_view& rest, std::size_t end) {
    auto part = rest.substr(0, end);
    rest.remove_prefix(std::min(part.size() + 1, rest.size()));
    return part;
}

// Nothing if it is missing or holds what no header should.
std::optional<std::string_view> visible_header(http::Headers const& headers, std::string_view name) {
    auto const* value = find(headers, name);
    return value && is_visible_ascii(*value) ? std::optional<std::string_view>(*value) : std::nullopt;
}

// Traffic and expiry

std::optional<std::uint64_t> whole(std::string_view text) { return parse_decimal<std::uint64_t>(text); }

// Some servers count in floating point: 1.5e9
std::optional<std::uint64_t> whole_part(std::string_view text) {
    if (auto number = whole(text)) return number;
    if (text.starts_with('+')) text.remove_prefix(1);
    double number = 0;
    auto const* end = text.data() + text.size();
    auto [stopped, error] = std::from_chars(text.data(), end, number);
    bool fits = error == std::errc() && stopped == end && number >= 0 && number < 0x1p64;
    return fits ? std::optional(static_cast<std::uint64_t>(number)) : std::nullopt;
}

// upload=1.5e9; download=0; total=…
std::uint64_t figure(std::string_view info, std::string_view key) {
    while (!info.empty()) {
        auto part = trimmed(take_part(info, info.find(';')));
        auto equals = part.find('=');
        if (equals == part.npos || part.substr(0, equals) != key) continue;
        if (auto number = whole_part(part.substr(equals + 1))) return *number;
    }
    return 0;
}

// The header's name may have anything in front: x-subscription-userinfo
std::optional<PrfExtra> read_extra(http::Headers const& headers) {
    constexpr std::string_view name = "-subscription-userinfo";
    auto header = std::ranges::find_if(headers, [&](http::Header const& header) {
        auto given = "-" + header.name;
        return given.size() >= name.size() && http::same_name(given.substr(given.size() - name.size()), name);
    });
    if (header == headers.end()) return std::nullopt;
    std::string_view info = header->value;
    if (!is_visible_ascii(info)) info = {};
    return PrfExtra{.upload = figure(info, "upload"),
                    .download = figure(info, "download"),
                    .total = figure(info, "total"),
                    .expire = figure(info, "expire")};
}

std::optional<std::uint64_t> read_update_interval(http::Headers const& headers) {
    auto hours = whole(visible_header(headers, "profile-update-interval").value_or(""));
    std::uint64_t minutes = 0;
    if (!hours || __builtin_mul_overflow(*hours, 60, &minutes)) return std::nullopt;
    return minutes;
}

// The profile's name

std::optional<std::string> unless_blank(std::string name) {
    return is_blank(name) ? std::nullopt : std::optional(std::move(name));
}

// Where the first parameter of a header ends; a quoted text may hold semicolons.
std::size_t parameter_end(std::string_view value) {
    bool is_quoted = false;
    for (std::size_t i = 0; i < value.size(); ++i) {
        if (value[i] == '"') is_quoted = !is_quoted;
        if (value[i] == ';' && !is_quoted) return i;
        if (value[i] == '\\' && is_quoted) ++i;
    }
    return value.size();
}

std::string unquoted(std::string_view value) {
    if (value.size() < 2 || !value.starts_with('"') || !value.ends_with('"')) return std::string(value);
    value = value.substr(1, value.size() - 2);
    std::string text;
    for (std::size_t i = 0; i < value.size(); ++i) {
        if (value[i] == '\\' && i + 1 < value.size()) ++i;
        text += value[i];
    }
    return text;
}

// UTF-8'en'%E6%B8%AF
std::optional<std::string> decoded(std::string_view value) {
    if (auto second = value.find('\'', value.find('\'') + 1); second != value.npos)
        value.remove_prefix(second + 1);
    auto name = http::percent_decode(value);
    return find_invalid_utf8(name) ? std::nullopt : unless_blank(std::move(name));
}

// attachment; filename="Hong Kong"; filename*=UTF-8''%E9%A6%99%E6%B8%AF
std::optional<std::string> name_in_disposition(std::string_view value) {
    std::optional<std::string> plain;
    while (!value.empty()) {
        auto parameter = take_part(value, parameter_end(value));
        auto equals = parameter.find('=');
        if (equals == parameter.npos || find_invalid_utf8(parameter)) continue;
        auto key = trimmed(parameter.substr(0, equals)), text = trimmed(parameter.substr(equals + 1));
        if (http::same_name(key, "filename*"))
            if (auto name = decoded(text)) return name;
        if (!plain && http::same_name(key, "filename")) plain = unless_blank(unquoted(text));
    }
    return plain;
}

// Random letters and digits, unlike words, change from one kind to the other every few characters.
bool looks_like_token(std::string_view text) {
    constexpr std::size_t shortest = 12;
    enum Kind { lower, upper, digit };
    auto const kind = [](char c) {
        return c >= '0' && c <= '9' ? digit : c >= 'A' && c <= 'Z' ? upper : lower;
    };
    std::size_t changes = 0;
    for (std::size_t i = 1; i < text.size(); ++i) {
        auto const before = kind(text[i - 1]), now = kind(text[i]);
        changes += before != now && !(before == upper && now == lower);
    }
    return text.size() >= shortest && changes * 4 > text.size();
}

// "my-nodes.yaml", but neither "v1.2" nor a token.
bool is_file_name(std::string_view name) {
    auto const dot = name.rfind('.');
    if (dot == name.npos || dot == 0) return false;
    auto const extension = ascii_lower(name.substr(dot + 1));
    return !extension.empty() && extension.size() <= 5 && extension.front() >= 'a' &&
           extension.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789") == extension.npos &&
           !looks_like_token(name.substr(0, dot));
}

// Any other last part of the address may be a token, and the name is shown everywhere.
std::optional<std::string> suggested_name(http::Url const& url, http::Headers const& headers) {
    if (auto const* disposition = find(headers, "content-disposition"))
        if (auto name = name_in_disposition(*disposition)) return name;
    auto const path = repair_utf8(http::percent_decode(url.path));
    auto const last = path.substr(path.rfind('/') + 1);
    return is_file_name(last) ? last : url.host;
}

}  // namespace

Result<ParsedSubscription> parse_subscription_response(http::Url const& url, http::Headers const& headers,
                                                       std::string_view body) {
    while (body.starts_with(byte_order_mark)) body.remove_prefix(byte_order_mark.size());
    TRY(check_configuration(body));
    return ParsedSubscription{
        .extra = read_extra(headers),
        .update_interval = read_update_interval(headers),
        .file_name =
            suggested_name(url, headers).transform([](auto const& name) { return shortened(name, 70, 30); }),
        .home = http::normalize_web_page_url(visible_header(headers, "profile-web-page-url").value_or("")),
        .data = body,
    };
}

}  // namespace tolmo
