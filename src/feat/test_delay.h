// How quickly an address answers from this machine, measured on a connection of the program's own. It goes
// through the core if the system proxy or TUN mode is on.
//
//     test_delay(config, wait, "https://example.com");     // 85
#pragma once

#include <cstdint>
#include <string>

#include "base/wait.h"

namespace tolmo {

class Config;

// Milliseconds until the end of the TLS handshake or, without TLS, until the first byte of a reply: at
// least 1, and 10000 for a test that failed or took that long. A failure is logged.
std::uint32_t test_delay(Config& config, Wait const& wait, std::string const& url);

}  // namespace tolmo
