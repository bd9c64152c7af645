// The runtime configuration at the program's start.
#pragma once

#include "core/manager/runtime_updater.h"
#include "feat/mixed_port_fallback.h"

namespace tolmo {

// Leaves a configuration that the core can run with, in the store and in its file: the current profile's,
// or else the core's base configuration alone. The page is told why it isn't the profile's. Changes that the
// page asks for meanwhile take turns with it.
Result<> prepare_runtime_config(Config& config, RuntimeGenerator& generator, Validator& validator,
                                RuntimeUpdater& updater, MixedPortFallback& port_fallback, PageEvents& events,
                                Wait const& wait);

}  // namespace tolmo
