#include "utils/subscription_url.h"

#include "base/mask.h"
#include "http/encoding.h"

namespace tolmo {

namespace {

bool begins_with_host_name(std::string_view text) {
    auto const host = text.substr(0, text.find_first_of("/?"));
    if (host.contains('@')) return true;  // after a login
    return host.contains('.') &&
           host.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789.-:") == host.npos;
}

}  // namespace

std::string mask_subscription_url(std::string_view text) {
    // As it is requested: in "https:/me:pass@host" or behind a backslash, the mask would miss the secrets.
    if (auto url = http::parse_url(text); url && url->host) {
        url->fragment.reset();
        return mask_url(url->text());
    }
    if (text.contains("://")) return mask_url(text);
    // Any other first word may be a token or an encoded address, and is masked as a segment of the path.
    std::string_view const prefix = begins_with_host_name(text) ? "http://" : "http://host/";
    return mask_url(fmt::format("{}{}", prefix, text)).substr(prefix.size());
}

Result<http::Url> parse_subscription_url(std::string_view text) {
    auto url = http::parse_url(text);
    if (!url)
        return fail("failed to parse subscription URL: {}, input: {}", url.failure().full(),
                    mask_subscription_url(text));

    auto end = url->path.find('&');
    if (url->query || end == std::string::npos) return url;
    std::string query;
    for (auto const& [name, value] : http::parse_query(std::string_view(url->path).substr(end + 1)))
        query += fmt::format("{}{}={}", query.empty() ? "" : "&", http::form_encode(name),
                             http::form_encode(value));
    url->path.resize(end);
    url->query = std::move(query);
    return url;
}

}  // namespace tolmo
