// The port on which the core takes proxy clients right now.
#pragma once

#include <cstdint>

#include "config/config.h"
#include "corelink/mihomo.h"

namespace tolmo {

// What the core reports. If it doesn't answer or has no port open yet, the port that it is meant to use.
inline std::uint16_t get_running_mixed_port(Config const& config, corelink::Mihomo const& core,
                                            Wait const& wait) {
    auto const running = core.get_mixed_port(wait);
    return running && *running != 0 ? *running : config.get_effective_mixed_port();
}

}  // namespace tolmo
