// The last step of every change of the core's configuration.
#pragma once

#include <filesystem>

#include "core/manager/sidecar.h"

namespace tolmo {

// Makes the core run with the configuration in this file: it loads that while it runs, or is started anew.
Result<> apply_config_to_core(corelink::Mihomo const& core, Sidecar& sidecar,
                              std::filesystem::path const& file, Wait const& wait);

}  // namespace tolmo
