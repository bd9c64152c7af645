// Reads a whole configuration, with all that makes one unusable.
#pragma once

#include <filesystem>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo::standin {

// Looks at everything in the core's order, and fails in its words. `folder` is the core's own: files that a
// configuration names must lie in it.
Result<> check_config(Value const& config, std::filesystem::path const& folder);

// Reads a configuration file and checks it.
Result<Value> read_config(std::filesystem::path const& file, std::filesystem::path const& folder);

}  // namespace tolmo::standin
