// The last step of every change of the core's configuration.
#pragma once

#include <filesystem>

#include "corelink/mihomo.h"

namespace tolmo {

// Makes the running core load the configuration in this file. Without a core there is nothing to do: the next
// one starts with it.
Result<> apply_config_to_core(corelink::Mihomo const& core, std::filesystem::path const& file,
                              Wait const& wait);

}  // namespace tolmo
