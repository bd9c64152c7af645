// Regular expressions in filters and rules.
#pragma once

#include <string>

namespace tolmo::standin {

// What is wrong with a regular expression, in the core's words; empty if nothing.
std::string fault_in(std::string const& expression);

}  // namespace tolmo::standin
