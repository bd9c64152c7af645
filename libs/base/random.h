// Cryptographically secure random bytes, from getrandom(2): for keys, identifiers and secrets.
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>

namespace tolmo {

void random_bytes(std::span<std::byte> bytes);

// Each character is one of the alphabet's (at most 256), all equally likely.
std::string random_text(std::size_t length, std::string_view alphabet);

}  // namespace tolmo
