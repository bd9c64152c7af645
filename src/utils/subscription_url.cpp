#include "utils/subscription_url.h"

#include "base/mask.h"
#include "http/encoding.h"

namespace tolmo {

std::string mask_subscription_url(std::string_view text) {
    constexpr std::string_view scheme = "http://";
    if (text.contains("://")) return mask_url(text);
    return mask_url(fmt::format("{}{}", scheme, text)).substr(scheme.size());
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
