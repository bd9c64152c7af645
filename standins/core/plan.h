// How a test wants the core to misbehave, and the journal of what happened to it. README.md describes
// both for test authors.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

#include "data/value.h"

namespace tolmo::standin {

// The plan file as it stands now; null without one. It may change while the core runs.
Value read_plan();

// A time that the plan gives in milliseconds.
std::optional<std::chrono::milliseconds> time_in(Value const& plan, std::string_view key);

// What the plan says about a request, and null if nothing. A rule with "times" wears out.
Value answer_in(Value const& plan, std::string_view method, std::string_view target);

// The version that the core claims to have.
std::string version();

// Adds one line to the journal.
void note(std::string_view event, Mapping details);

}  // namespace tolmo::standin
