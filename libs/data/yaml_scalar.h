// What a plain (unquoted) YAML scalar stands for. The reader and the writer ask the same function,
// so that whatever would change its kind is quoted.
#pragma once

#include <optional>
#include <string_view>

#include "data/value.h"

namespace tolmo {

// Null, a boolean or a number; nothing when the scalar is text.
std::optional<Value> resolve_plain_scalar(std::string_view text);

// Resolves by the rules of the core's reader, which takes more texts for numbers: `0123` is octal, `1_000` is
// a thousand, `09` is 9.0. Numbers keep their spelling. A date, which the core can't use, is text.
std::optional<Value> resolve_core_scalar(std::string_view text);

}  // namespace tolmo
