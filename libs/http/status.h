// Status codes in messages.
//
//     fail("request failed with status {}", http::status_text(404));     // "… 404 Not Found"
#pragma once

#include <string>
#include <string_view>

namespace tolmo::http {

constexpr bool is_success(int status) { return status >= 200 && status <= 299; }

// The standard's phrase, never the server's own; "<unknown status code>" without one.
std::string_view reason_phrase(int status);

// The code and its phrase.
std::string status_text(int status);

}  // namespace tolmo::http
