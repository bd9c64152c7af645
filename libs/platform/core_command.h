// How a core is started, as a sidecar or under the service.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/child.h"

namespace tolmo {

// The core's option that names its socket. Always pass it: it overrides "external-controller-unix", with
// which a profile could make the core delete any file. "-ext-ctl-pipe" is ignored on Linux.
inline constexpr char core_socket_option[] = "-ext-ctl-unix";

inline std::vector<std::string> core_arguments(std::string home, std::string config_file,
                                               std::string socket) {
    return {"-d", std::move(home), "-f", std::move(config_file), core_socket_option, std::move(socket)};
}

// All that a core gets to know of our environment, under the service as well: a node's control server can ask it for the
// whole. Besides PATH these are the certificates that it trusts, the time zone, and the stand-in core's TOLMO_CORE_*.
//
// The core gives its TUN device an IPv6 address only if the machine has one at that moment, and then refuses IPv6 that
// comes later. So it is told not to look, unless new devices can't have IPv6.
std::map<std::string, std::string> core_environment();

// Several times what large profiles need. A provider's list or geo data of a few megabytes can unpack to many gigabytes.
inline constexpr Limits core_limits{
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // sanitizers reserve far more
    .memory = 2UL << 30,
#endif
    .file_size = 256UL << 20};
// For the check of a configuration, whose patterns and references can keep the core busy for ever. A profile of 10 MB takes
// 3 seconds, on a slow machine several times that, and downloads next to nothing.
inline constexpr Limits core_check_limits{.processor_time = std::chrono::seconds(60),
                                          .memory = core_limits.memory,
                                          .file_size = core_limits.file_size};

}  // namespace tolmo
