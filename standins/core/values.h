// The values that the core knows for some fields.
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo::standin {

// Fails in the core's words, at the first value that it refuses. `entry` is a row's name, as in fields.h.
Result<> check_values(std::string_view entry, Value const& mapping);

// Puts an entry's values into a text: {server} is the value of that field, {at} its server and port.
std::string fill_in(std::string text, Value const& mapping);

}  // namespace tolmo::standin
