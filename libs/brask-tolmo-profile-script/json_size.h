// How large a configuration is for a script: a measure without writing the JSON text.
#pragma once

#include "data/value.h"

namespace tolmo {

// What a script may be given and may return.
constexpr std::size_t most_json_size = 10'485'760;

// About the length of the JSON text. Expects a value in its JSON form, with texts as keys.
std::size_t estimate_json_size(Value const& value);

}  // namespace tolmo
