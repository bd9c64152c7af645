// The engine's texts are UTF-16 and may hold halves of a surrogate pair, the program's are UTF-8.
#pragma once

#include <string>
#include <string_view>

namespace tolmo::engine {

// What is not UTF-8 becomes U+FFFD.
std::u16string to_utf16(std::string_view text);

struct Utf8 {
    std::string text;
    bool whole = true;  // false if it had unpaired surrogates; each has become U+FFFD
};
Utf8 to_utf8(std::u16string_view text);

}  // namespace tolmo::engine
