// Addresses of web pages that come from servers or files and that a browser may be sent to.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tolmo::http {

// The address in its normal form, if it is one with http or https and a host.
std::optional<std::string> normalize_web_page_url(std::string_view text);

}  // namespace tolmo::http
