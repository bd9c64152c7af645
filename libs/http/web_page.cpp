#include "http/web_page.h"

#include <curl/curl.h>

#include <memory>

#include "base/white_space.h"

namespace tolmo::http {

namespace {

std::string part(CURLU* url, CURLUPart which) {
    char* text = nullptr;
    if (curl_url_get(url, which, &text, 0) != CURLUE_OK) return {};
    std::string copy(text);
    curl_free(text);
    return copy;
}

}  // namespace

std::optional<std::string> normalize_web_page_url(std::string_view text) {
    std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
    std::string address(trimmed(text));
    if (curl_url_set(url.get(), CURLUPART_URL, address.c_str(), CURLU_ALLOW_SPACE | CURLU_URLENCODE) !=
        CURLUE_OK)
        return std::nullopt;
    auto scheme = part(url.get(), CURLUPART_SCHEME);
    auto host = part(url.get(), CURLUPART_HOST);
    if ((scheme != "http" && scheme != "https") || host.empty()) return std::nullopt;
    for (auto& c : host)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    curl_url_set(url.get(), CURLUPART_HOST, host.c_str(), 0);
    return part(url.get(), CURLUPART_URL);
}

}  // namespace tolmo::http
