// The DNS settings that a user starts with: "dns_config.yaml" until it is edited.
#pragma once

#include "base/failure.h"
#include "data/value.h"

namespace tolmo {

Mapping default_dns_config();
// Creates the file if there is none.
Result<> init_dns_config();

}  // namespace tolmo
