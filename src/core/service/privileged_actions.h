// Installing and removing the companion service, by its own two programs. Both ask for the administrator's
// password, which takes as long as the user does, and then wait until they may begin:
//
//     auto setup = TRY(ask_for_service_setup(PendingAction::Install, wait));
//     auto change = TRY(config.begin_change(wait));
//     TRY(run_privileged_service_action(setup, wait));
#pragma once

#include "brask-tolmo-service-ipc/installer.h"
#include "core/runstate/run_state.h"

namespace tolmo {

struct ServiceSetup {
    PendingAction action;
    Result<PausingProgram> program;  // a failure to start it is reported with those of its run
};

// Returns once the password has been accepted or refused.
ServiceSetup ask_for_service_setup(PendingAction action, Wait const& wait);
// A failure may hold an InstallationVerificationError.
Result<> run_privileged_service_action(ServiceSetup& setup, Wait const& wait);

// `core_only` replaces the service's copies of these cores and leaves the service running.
Result<> run_service_installer(std::vector<CoreEntry> const& cores, bool core_only, Wait const& wait);

// The core's executable that a request names, which the service compares with its own copy. That is the copy itself for a
// core that came with the program, so that an update of the program doesn't end service mode. One that the user has
// replaced since is named as it is, and the service refuses it until it has been given the same.
Result<std::filesystem::path> resolve_service_core_path(std::string_view core);

}  // namespace tolmo
