// Settings with which the core silently runs without its TUN device, sends its own connections into it, or takes the
// machine's network away.
//
//     if (auto const faults = find_tun_faults(config); !faults.empty()) return fail("{}", faults[0].reason);
#pragma once

#include <string_view>
#include <vector>

#include "data/value.h"

namespace tolmo {

struct TunFault {
    std::string_view key;  // of "tun"
    std::string_view reason;
};

// Expects a whole configuration: some keys depend on others outside "tun".
std::vector<TunFault> find_tun_faults(Mapping const& config);

}  // namespace tolmo
