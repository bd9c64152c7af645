// Web addresses in log lines and failures: subscriptions carry their owner's secrets in path and query.
//
//     mask_url("https://me:pass@host/api/f00dZ2ab/sub?token=x&raw")
//         // "https://***@host/api/***/sub?token=***&raw"
#pragma once

#include <string>
#include <string_view>

namespace tolmo {

// Hides the user information, the values of a query, and path segments and bare parameters that may be secrets: those of more
// than 16 bytes, and of more than 5 with a digit or with a capital behind a small letter. Takes any text.
std::string mask_url(std::string_view url);

// Masks every http and https address inside a text.
std::string mask_urls_in_text(std::string_view text);

}  // namespace tolmo
