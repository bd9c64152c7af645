// The local sockets on which the program, its core and the companion service meet. Whoever binds one
// first removes the file that an earlier run has left.
#pragma once

#include <filesystem>

#include <sys/types.h>

#include "base/failure.h"

namespace tolmo {

// The core that this user's program runs itself.
Result<std::filesystem::path> sidecar_socket();

std::filesystem::path service_socket();
// The core that the service runs for a user.
std::filesystem::path service_core_socket(uid_t user);

}  // namespace tolmo
