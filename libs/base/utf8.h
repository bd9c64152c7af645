// Bytes from outside that should be UTF-8.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/failure.h"

namespace tolmo {

// Where the first byte stands that isn't part of a valid character, if there is one.
std::optional<std::size_t> find_invalid_utf8(std::string_view bytes);
Result<> require_utf8(std::string_view bytes);

// The same text with U+FFFD in the place of each invalid sequence.
std::string repair_utf8(std::string_view bytes);

}  // namespace tolmo
