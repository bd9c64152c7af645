// Installing and removing the companion service, by its own two programs. Both ask for the administrator's
// password and take as long as the user does.
//
//     TRY(run_privileged_service_action(PendingAction::Install, wait));
#pragma once

#include "brask-tolmo-service-ipc/installer.h"
#include "core/runstate/run_state.h"

namespace tolmo {

// A failure may hold an InstallationVerificationError.
Result<> run_privileged_service_action(PendingAction action, Wait const& wait);

// `core_only` replaces the service's copies of these cores and leaves the service running.
Result<> run_service_installer(std::vector<CoreEntry> const& cores, bool core_only, Wait const& wait);

// The core's executable beside the program, which the service compares with its own copy.
Result<std::filesystem::path> resolve_service_core_path(std::string_view core);

}  // namespace tolmo
