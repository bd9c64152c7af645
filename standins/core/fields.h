// The entries of a configuration that the core knows, and what may stand in them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo::standin {

struct Field {
    std::string name, kind;
    bool needed;
};
// A row of the table in fields.cpp, such as "proxy ss"; null if there is none.
std::vector<Field> const* find_fields(std::string_view row);

// Fails with all that is wrong in a mapping, in the core's words: missing fields, and values of another kind.
Result<> check_fields(std::string_view row, Value const& mapping);

}  // namespace tolmo::standin
