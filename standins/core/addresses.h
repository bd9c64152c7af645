// Addresses as texts, such as "10.0.0.1" and "fc00::/7".
#pragma once

#include <string_view>

#include "base/failure.h"

namespace tolmo::standin {

bool is_address(std::string_view text);
// An address with the length of its network; fails in the core's words.
Result<> check_prefix(std::string_view text);

}  // namespace tolmo::standin
