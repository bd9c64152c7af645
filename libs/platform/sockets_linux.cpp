#include "platform/sockets.h"

#include "platform/folders.h"

namespace tolmo {

using std::filesystem::path;

Result<path> sidecar_socket() { return TRY(runtime_folder()) / "core.sock"; }

// The service doesn't know a user's environment, so these lie at a fixed place.
path service_socket() { return path("/run") / app_name / "service.sock"; }
path service_core_socket(uid_t user) { return path("/run") / app_name / fmt::format("core-{}.sock", user); }

}  // namespace tolmo
