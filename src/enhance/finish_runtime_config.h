// The last steps from a built configuration to one that the core can run with on this machine.
#pragma once

#include <cstdint>
#include <string>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo {

// Renames provider files that collide with each other, with the program's files or with the start-up script,
// prepares the dashboard's folder, removes undefined proxies from tunnels, and sets the fallback mixed port unless that
// is 0. Fails without a home folder.
Result<> finish_runtime_config(Mapping& config, std::uint16_t mixed_port_override,
                               std::string const& startup_script = "");

}  // namespace tolmo
