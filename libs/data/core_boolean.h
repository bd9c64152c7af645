// A setting of the core that is on or off. Where the core expects that, it also takes "yes", "on" and "y", which are
// texts everywhere else.
//
//     bool const has_ipv6 = core_boolean(config["ipv6"]).value_or(true);
#pragma once

#include "data/value.h"

namespace tolmo {

// Nothing for null, and for what the core would refuse.
std::optional<bool> core_boolean(Value const& setting);

}  // namespace tolmo
