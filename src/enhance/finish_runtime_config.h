// The last steps from a built configuration to one that the core can run with on this machine.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo {

// Gives providers and the dashboard files of their own, removes undefined proxies from tunnels, and name servers that would
// lead back to the core, and sets the fallback mixed port unless that is 0. `profile` is the uid of the one in use. Fails
// without a folder for the core.
Result<> finish_runtime_config(Mapping& config, std::string_view profile, std::uint16_t mixed_port_override);

}  // namespace tolmo
