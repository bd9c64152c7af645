// The local sockets on which the program, its core and the companion service meet. A server first
// removes the file that an earlier run has left.
#pragma once

#include <filesystem>

#include <sys/types.h>

#include "base/failure.h"

namespace tolmo {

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
