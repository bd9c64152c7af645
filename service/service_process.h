// Starting and stopping the installed service: through systemd if that runs the machine, else directly. For
// the installer and the uninstaller, as root.
#pragma once

#include "base/wait.h"
#include "brask-tolmo-service-ipc/registration.h"

namespace tolmo::service {

// Makes it start with the machine where that is possible. Returns the registration's `start_link`.
Result<std::optional<std::string>> enable_service(Wait const& wait);
Result<> disable_service(Wait const& wait);

// Returns once it answers.
Result<> start_service(Wait const& wait);
// Returns once it has ended, and its core with it. Succeeds if it doesn't run.
Result<> stop_service(Wait const& wait);

// Tidies up the network after the core of a killed service. That core dies at once, but its TUN device goes a moment
// later.
void tidy_up_after_killed_service(Wait const& wait);

// Runs one of the system's programs, which must end with 0.
Result<> run_tool(std::string const& name, std::vector<std::string> const& arguments, Wait const& wait);

}  // namespace tolmo::service
