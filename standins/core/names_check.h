// The domains, addresses and name servers in "hosts", "dns" and "sniffer".
#pragma once

#include "base/failure.h"
#include "data/value.h"

namespace tolmo::standin {

// Fail in the core's words.
Result<> check_hosts(Value const& config);
Result<> check_dns(Value const& config);
Result<> check_sniffer(Value const& config);

}  // namespace tolmo::standin
