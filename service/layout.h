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

// It belongs to that user; the folder above it is root's.
inline std::filesystem::path user_folder(uid_t user) { return service_core_home(user).parent_path(); }

// The core's "-d". What a configuration has the core write there can't get in the way of our files above it.
inline constexpr char core_folder[] = "core";
inline std::filesystem::path core_home(uid_t user) { return user_folder(user) / core_folder; }

// Closed to all but root.
inline std::filesystem::path log_folder() { return service_state_folder() / "logs"; }

}  // namespace tolmo::service
