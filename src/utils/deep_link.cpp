#include "utils/deep_link.h"

#include "base/ascii_lower.h"
#include "base/mask.h"
#include "base/shortened.h"
#include "base/utf8.h"
#include "base/white_space.h"
#include "http/encoding.h"

namespace tolmo {

namespace {

bool is_our_scheme(std::string_view scheme) { return std::ranges::count(deep_link_schemes, scheme) > 0; }

// Runs to the end of the query, since providers often leave their address, with its own query, unencoded.
std::optional<std::string_view> raw_address(std::string_view query) {
    constexpr std::string_view first = "url=", later = "&url=";
    if (query.starts_with(first)) return query.substr(first.size());
    if (auto at = query.find(later); at != query.npos) return query.substr(at + later.size());
    return std::nullopt;
}

std::string decode_address(std::string_view raw) {
    if (http::parse_url(raw)) return std::string(raw);
    // After a fully encoded address, "&name=" can only be the link's own.
    auto head = raw.substr(0, raw.find("&name="));
    std::string address(head.find_first_of("&/?") == head.npos ? head : raw);
    for (int pass = 0; pass < 2; ++pass) {
        address = repair_utf8(http::percent_decode(address));
        if (http::parse_url(address)) break;
    }
    return address;
}

std::optional<std::string> profile_name(std::string_view query) {
    for (auto const& [key, value] : http::parse_query(query))
        if (key == "name") return shortened(repair_utf8(value), 70, 30);
    return std::nullopt;
}

}  // namespace

bool is_deep_link(std::string_view argument) {
    auto colon = argument.find(':');
    return colon != argument.npos && is_our_scheme(ascii_lower(argument.substr(0, colon)));
}

std::optional<DeepLinkImport> parse_deep_link(http::Url const& link) {
    if (!is_our_scheme(link.scheme) || !link.query) return std::nullopt;
    auto raw = raw_address(*link.query);
    if (!raw) return std::nullopt;
    return DeepLinkImport{.url = decode_address(trimmed(*raw)), .name = profile_name(*link.query)};
}

std::string mask_deep_link(std::string_view text) {
    auto link = http::parse_url(text);
    auto const address = link && link->query ? raw_address(*link->query) : std::nullopt;
    if (!address) return mask_url(text);
    link->query->resize(link->query->size() - address->size());
    link->fragment.reset();
    return mask_url(link->text());
}

}  // namespace tolmo
