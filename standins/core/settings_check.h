// The kinds of a configuration's settings.
#pragma once

#include "base/failure.h"
#include "data/value.h"

namespace tolmo::standin {

// The core is strict here: a number in quotes is no number. Fails in its words, but for the lines that it
// names.
Result<> check_settings(Value const& config);

}  // namespace tolmo::standin
