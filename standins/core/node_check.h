// What makes a node unusable.
#pragma once

#include "base/failure.h"
#include "data/value.h"

namespace tolmo::standin {

// Fails in the core's words.
Result<> check_node(Value const& node);

}  // namespace tolmo::standin
