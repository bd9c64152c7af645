// Base64 with the standard alphabet and "=" padding.
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"

namespace tolmo {

std::string to_base64(std::string_view bytes);

// Strict: accepts only the form that to_base64() returns.
Result<std::string> from_base64(std::string_view text);

}  // namespace tolmo
