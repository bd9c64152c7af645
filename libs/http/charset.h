// A reply's body as text, read as browsers read it.
//
//     auto text = http::decode_text(reply.headers, std::move(reply.body));
#pragma once

#include <string>

#include "http/headers.h"

namespace tolmo::http {

// Returns valid UTF-8; what is malformed becomes U+FFFD. A byte-order mark names the character set and is
// removed. Without one the "charset" of the Content-Type counts; a missing or unknown one means UTF-8.
std::string decode_text(Headers const& headers, std::string body);

}  // namespace tolmo::http
