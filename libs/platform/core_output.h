// What the core prints and answers, before it is logged, kept or shown.
//
//     log(readable_core_output(line));
#pragma once

#include <string>
#include <string_view>

namespace tolmo {

// The core quotes a profile's texts, however long they are, the addresses of providers, which hold their owners'
// tokens, and values of the wrong type, such as a password in the place of a port. The result is valid UTF-8
// without such secrets. A long line loses its middle, and so do many lines.
std::string readable_core_output(std::string_view output);

}  // namespace tolmo
