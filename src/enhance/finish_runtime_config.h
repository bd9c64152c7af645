// The last steps from a built configuration to one that the core can run with on this machine.
#pragma once

#include <cstdint>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo {

// Gives providers files that keep out of each other's way and of ours, drops what tunnels name in vain,
// and puts in the port that replaces a taken one; 0 if none does. Fails without a home folder.
Result<> finish_runtime_config(Mapping& config, std::uint16_t mixed_port_override);

}  // namespace tolmo
