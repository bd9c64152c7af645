// UUIDs as text: "f81d4fae-7dec-41d0-a765-00a0c91e6bf6".
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"

namespace tolmo {

std::string random_uuid();

// Also accepts uppercase, no hyphens, braces and a "urn:uuid:" prefix. Returns the
// form above.
Result<std::string> parse_uuid(std::string_view text);

}  // namespace tolmo
