// The local sockets on which the program, its core and the companion service meet. A server first
// removes the file that an earlier run has left.
#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <vector>

#include <sys/types.h>

#include "base/failure.h"

namespace tolmo {

// The core's option that names its socket. Always pass it: it overrides "external-controller-unix", with
// which a profile could make the core delete any file. "-ext-ctl-pipe" is ignored on Linux.
inline constexpr char core_socket_option[] = "-ext-ctl-unix";

// The arguments with which a core runs, as a sidecar or under the service.
inline std::vector<std::string> core_arguments(std::string home, std::string config_file,
                                               std::string socket) {
    return {"-d", std::move(home), "-f", std::move(config_file), core_socket_option, std::move(socket)};
}

// What the core needs besides in its environment. It gives its TUN device an IPv6 address only if the machine has
// one at that moment, and then lets IPv6 that comes later pass by TUN mode. So it is told not to look, unless new
// devices can't have IPv6.
std::map<std::string, std::string> core_environment();

// The core that this user's program runs itself.
Result<std::filesystem::path> sidecar_socket();

// Root's folder for the service's sockets and its pid file.
std::filesystem::path service_runtime_folder();
// Open to every user, and so only for what every user may ask.
std::filesystem::path service_socket();
// Each approved user's own, which nobody else can fill or block.
std::filesystem::path service_socket(uid_t user);
// The core that the service runs for a user. Only its folder, which is that user's, protects it.
std::filesystem::path service_core_socket(uid_t user);

}  // namespace tolmo
