// Where the installed service keeps its files. Nothing here can be overridden: the places are root's.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "brask-tolmo-service-ipc/registration.h"

namespace tolmo::service {

// Root's copy of the service or of a core.
inline std::filesystem::path installed_program(std::string_view name) {
    return service_state_folder() / name;
}

// The core's "-d". It belongs to that user; the folder above it is root's.
inline std::filesystem::path core_home(uid_t user) {
    return service_state_folder() / "home" / std::to_string(user);
}

// Closed to all but root.
inline std::filesystem::path log_folder() { return service_state_folder() / "logs"; }

}  // namespace tolmo::service
