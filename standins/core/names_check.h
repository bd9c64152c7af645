// The domains, addresses and name servers in "hosts", "dns" and "sniffer".
#pragma once

#include <filesystem>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo::standin {

// Fail in the core's words. Missing geo data are put into `folder`.
Result<> check_hosts(Value const& config);
Result<> check_dns(Value const& config, std::filesystem::path const& folder);
Result<> check_sniffer(Value const& config, std::filesystem::path const& folder);

}  // namespace tolmo::standin
