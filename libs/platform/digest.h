// Digests of contents.
#pragma once

#include <string>
#include <string_view>

namespace tolmo {

// SHA-256 as 64 lowercase hexadecimal digits.
std::string sha256_hex(std::string_view bytes);

}  // namespace tolmo
