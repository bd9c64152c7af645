// What makes a rule unusable, apart from its target.
#pragma once

#include <filesystem>

#include "base/failure.h"
#include "data/value.h"
#include "standins/core/rule_line.h"

namespace tolmo::standin {

// Fails in the core's words. The configuration has the rule sets that a rule may name.
Result<> check_rule(RuleLine const& rule, Value const& config, std::filesystem::path const& folder);

}  // namespace tolmo::standin
