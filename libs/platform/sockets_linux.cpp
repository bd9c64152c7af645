#include "platform/sockets.h"

#include "platform/folders.h"

namespace tolmo {

using std::filesystem::path;

Result<path> sidecar_socket() { return TRY(runtime_folder()) / "core.sock"; }

// The service doesn't know a user's environment, so these lie at a fixed place.
path service_runtime_folder() { return path("/run") / app_name; }
path service_socket() { return service_runtime_folder() / "service.sock"; }
path service_socket(uid_t user) { return service_runtime_folder() / fmt::format("service-{}.sock", user); }
path service_core_socket(uid_t user) { return service_runtime_folder() / std::to_string(user) / "core.sock"; }

}  // namespace tolmo
