#include "http/web_page.h"

#include "http/url.h"

namespace tolmo::http {

std::optional<std::string> normalize_web_page_url(std::string_view text) {
    auto url = parse_url(text);
    bool is_page =
        url && (url->scheme == "http" || url->scheme == "https") && !url->host.value_or("").empty();
    return is_page ? std::optional(url->text()) : std::nullopt;
}

}  // namespace tolmo::http
