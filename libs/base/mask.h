// Web addresses in log lines and failures: subscriptions carry their owner's secrets in path and query.
//
//     mask_url("https://me:pass@host/api/0123456789abcdef0123/sub?token=x&raw")
//         // "https://***@host/api/***/sub?token=***&raw"
#pragma once

#include <string>
#include <string_view>

namespace tolmo {

// Hides the user information, the values of a query, and path segments and bare parameters of more than 16 bytes.
// Takes any text.
std::string mask_url(std::string_view url);

// Masks every http and https address inside a text.
std::string mask_urls_in_text(std::string_view text);

}  // namespace tolmo
