// Estimates the JSON size of a configuration without serializing it.
#pragma once

#include "data/value.h"

namespace tolmo {

// The limit for a script's input and for its result.
constexpr std::size_t most_json_size = 10'485'760;

// About the length of the JSON text. Expects a value in its JSON form, with texts as keys.
std::size_t estimate_json_size(Value const& value);

}  // namespace tolmo
