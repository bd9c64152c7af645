// Bytes as text, two hexadecimal digits each.
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"

namespace tolmo {

// In lowercase.
std::string to_hex(std::string_view bytes);

// Accepts both cases.
Result<std::string> from_hex(std::string_view text);

}  // namespace tolmo
