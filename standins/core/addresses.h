// Addresses as texts, such as "10.0.0.1" and "fc00::/7".
#pragma once

#include <string>

#include "base/failure.h"

namespace tolmo::standin {

bool is_ipv4(std::string const& text);
bool is_address(std::string const& text);
// An address with the length of its network; fails in the core's words.
Result<> check_prefix(std::string const& text);

}  // namespace tolmo::standin
