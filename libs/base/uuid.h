// Identifiers that nobody else has: "f81d4fae-7dec-41d0-a765-00a0c91e6bf6".
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"

namespace tolmo {

std::string random_uuid();

// Takes also those in capitals, without hyphens, in braces or after "urn:uuid:", and gives them in the
// form above.
Result<std::string> parse_uuid(std::string_view text);

}  // namespace tolmo
