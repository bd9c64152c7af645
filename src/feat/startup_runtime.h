// The runtime configuration at the program's start.
#pragma once

#include "core/notify/page_events.h"
#include "core/validate/validator.h"
#include "enhance/runtime_generator.h"

namespace tolmo {

// Leaves a configuration that the core can run with, in the store and in its file: the current profile's,
// or else the core's base configuration alone. The page is told why it isn't the profile's.
Result<> prepare_runtime_config(Config& config, RuntimeGenerator& generator, Validator& validator,
                                PageEvents& events, Wait const& wait);

}  // namespace tolmo
