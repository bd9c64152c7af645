// The list of hosts that clients reach without the proxy. The settings hold it as one text, the desktops
// as a list in another notation:
//
//     bypass_entries("localhost; 10.*;;<local>")    // {"localhost", "10.0.0.0/8", "<local>"}
//
// "<local>" stands for names without a dot. Chromium and KDE understand it, others ignore it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tolmo {

// Splits at ";" and ",". Applying it to its own joined result changes nothing.
std::vector<std::string> bypass_entries(std::string_view bypass);

}  // namespace tolmo
