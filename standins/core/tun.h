// TUN mode, as far as it goes here: the right to it and, if the plan asks, a device that carries nothing.
#pragma once

#include <string>
#include <string_view>

#include "base/descriptor.h"
#include "base/failure.h"

namespace tolmo::standin {

// Fails without CAP_NET_ADMIN. `planned` is the plan's "tun": "denied" always fails, and "device" creates a
// network device, which lasts as long as the descriptor.
Result<Descriptor> open_tun(std::string const& device, std::string_view planned);

}  // namespace tolmo::standin
