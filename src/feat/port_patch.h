// The listeners' ports stand in two documents: the core is given those of the base configuration, and the page
// shows those of the settings. A patch of one document therefore brings a patch of the other with it.
//
//     auto const base_patch = base_config_ports(settings_patch);     // {"mixed-port": 7910}
//     TRY(check_mixed_port(config, base_patch, wait));
#pragma once

#include "config/config.h"

namespace tolmo {

// The ports in a patch of one document, as a patch of the other. Empty if there are none.
Mapping base_config_ports(ITolmo const& patch);
std::optional<ITolmo> settings_ports(Mapping const& patch);

// Fails if this patch of the base configuration would leave the core without a mixed listener. The core's own
// check accepts both port 0 and a port that is taken.
Result<> check_mixed_port(Config const& config, Mapping const& patch, Wait const& wait);

}  // namespace tolmo
