// The entries of a configuration that the core knows, and what may stand in them.
#pragma once

#include <string_view>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo::standin {

// Whether the table in fields.cpp has a row of that name, such as "proxy ss".
bool has_fields(std::string_view row);

// Fails with all that is wrong in a mapping, in the core's words: missing fields, and values of another kind.
Result<> check_fields(std::string_view row, Value const& mapping);

}  // namespace tolmo::standin
