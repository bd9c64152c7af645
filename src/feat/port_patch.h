// The listeners' ports stand in two documents: the core is given those of the base configuration, and the page
// shows those of the settings. A patch of one document therefore brings a patch of the other with it.
//
//     auto const base_patch = base_config_ports(settings_patch);     // {"mixed-port": 7910}
//     TRY(check_ports(config, base_patch, core_is_root, wait));
#pragma once

#include "config/config.h"

namespace tolmo {

// The ports in a patch of one document, as a patch of the other. Empty if there are none.
Mapping base_config_ports(ITolmo const& patch);
std::optional<ITolmo> settings_ports(Mapping const& patch);

// Fails if this patch of the base configuration would leave the core without a mixed listener, or give another one a
// port that the core may not open. The core's own check accepts port 0, a port that is taken, and one below 1024.
Result<> check_ports(Config const& config, Mapping const& patch, bool core_is_root, Wait const& wait);

}  // namespace tolmo
