// What a plain (unquoted) YAML scalar stands for. The reader and the writer ask the same function,
// so that whatever would change its kind is quoted.
#pragma once

#include <optional>
#include <string_view>

#include "data/value.h"

namespace tolmo {

// Null, a boolean or a number; nothing when the scalar is text.
std::optional<Value> resolve_plain_scalar(std::string_view text);

}  // namespace tolmo
