// What makes a configuration unusable.
#pragma once

#include <filesystem>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo::standin {

// Looks at everything in the core's order, and fails in its words. `folder` is the core's own.
Result<> check_config(Value const& config, std::filesystem::path const& folder);

}  // namespace tolmo::standin
