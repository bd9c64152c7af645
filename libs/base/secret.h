// Tokens that prove who is asking.
//
//     auto const token = random_token();
//     if (!is_same_secret(given, token)) return fail("the token does not match");
#pragma once

#include <string>
#include <string_view>

#include "base/random.h"

namespace tolmo {

// 256 random bits as 64 hexadecimal digits.
inline std::string random_token() { return random_text(64, "0123456789abcdef"); }

// Takes the same time wherever two texts of one length differ.
inline bool is_same_secret(std::string_view one, std::string_view other) {
    if (one.size() != other.size()) return false;
    unsigned difference = 0;
    for (std::size_t i = 0; i < one.size(); ++i) difference |= static_cast<unsigned char>(one[i] ^ other[i]);
    return difference == 0;
}

}  // namespace tolmo
