// The list of hosts that clients reach without the proxy. The settings hold it as one text, the desktops
// as a list in another notation:
//
//     bypass_entries("localhost; 10.*;;172.16.*;<local>")    // {"localhost", "10.0.0.0/8", "172.16.0.0/16"}
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tolmo {

// Splits at ";" and ",". Applying it to its own joined result changes nothing.
std::vector<std::string> bypass_entries(std::string_view bypass);

}  // namespace tolmo
