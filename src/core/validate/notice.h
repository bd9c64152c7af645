// Telling the user that something was found invalid, where the command itself succeeds.
#pragma once

#include "core/notify/page_events.h"
#include "core/validate/outcome.h"

namespace tolmo {

enum class ProfileFileKind : std::uint8_t { Yaml, Merge, Script };

// `label` names what was checked, in the log. Does nothing for a valid outcome.
void notify_validation_outcome(PageEvents& events, ValidationOutcome const& outcome, ProfileFileKind kind,
                               std::string_view label);

}  // namespace tolmo
