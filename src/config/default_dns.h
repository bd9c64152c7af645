// The DNS settings that a user starts with: "dns_config.yaml" until it is edited.
#pragma once

#include "base/failure.h"

namespace tolmo {

// Creates the file if there is none.
Result<> init_dns_config();

}  // namespace tolmo
