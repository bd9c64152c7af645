// Texts from outside at a length that can be read:
//
//     shortened("proxy 0: 'aaaa…' has unset fields: password", 10, 8)      // "proxy 0: '…password"
#pragma once

#include <string>
#include <string_view>

namespace tolmo {

// A text with more characters than both numbers together loses its middle. It must be valid UTF-8.
std::string shortened(std::string_view text, std::size_t kept_at_start, std::size_t kept_at_end);

}  // namespace tolmo
