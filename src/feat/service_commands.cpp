/*
 * Sets up the companion service and brings the core in line with the result. The setup is asked
 * for under a lock of its own, and its outcome is handed to the core manager within a change of
 * the configuration. That change yields a text: an empty one means that the service is installed,
 * while lines of rejected cores lead on to the sidecar. Another failure ends the command.
 */
#include "feat/service_commands.h"

#include <fmt/ranges.h>

#include "brask-tolmo-service-ipc/installer.h"
#include "core/manager/changes.h"
#include "core/manager/core_manager.h"
#include "core/manager/reconciler.h"
#include "core/service/privileged_actions.h"
#include "feat/core_control.h"
#include "ipc/command_failure.h"

namespace tolmo {

namespace {

// Empty if the failure carries no verification report or the report rejects no core; the caller
// then returns the failure itself.
std::string rejected_cores(Failure const& failure) {
    std::vector<std::string> lines;
    if (auto const* report = failure.find<InstallationVerificationError>())
        for (auto const& [name, availability] : report->status.cores)
            if (auto const* rejected = std::get_if<core_availability::Rejected>(&availability))
                lines.push_back(fmt::format("{}: {}", name, rejected->reason));
    return fmt::to_string(fmt::join(lines, "\n"));
}

}  // namespace

Result<ServiceInstallOutcome> ServiceCommands::run_service_command(PendingAction action, Wait const& wait) {
    auto const only_setup = TRY(needs_.run_state.service_setup_lock.lock(wait));
    auto setup = ask_for_service_setup(action, wait);  // other changes go on meanwhile
    auto const reason = TRY(needs_.changes.make(
        TRY(needs_.config.begin_change(wait)), wait, [&](Change& change) -> Result<std::string> {
            // Has to be read before change_service, after which core_is_ready may answer
            // differently.
            bool const keeps_core = action == PendingAction::Install && needs_.manager.core_is_ready();
            auto const installed = needs_.manager.change_service(setup, wait);
            if (installed && !needs_.manager.core_is_ready()) follow_lost_core(change, keeps_core, wait);
            auto reason = installed ? "" : rejected_cores(installed.failure());
            return installed || !reason.empty() ? std::move(reason)
                                                : Result<std::string>(installed.failure());
        }));
    if (reason.empty()) return service_install::Installed{};

    // The change has ended by here, but the setup lock is held until the return, so no other setup
    // comes in between.
    if (auto const continued = needs_.control.continue_with_sidecar(reason, wait); !continued)
        return to_command_failure(
            continued.failure(), {.code = "SERVICE_SIDECAR_FAILED", .with_causes = true, .proxy_code = true});
    return service_install::Sidecar{reason};
}

// The page starts the next core. Should it be gone by then, the user is told why there is none.
void ServiceCommands::follow_lost_core(Change& change, bool core_is_wanted, Wait const& wait) {
    needs_.run_state.record_core_failure(
        core_failure::StartFailed{"no core has been started since the service was set up"});
    if (!core_is_wanted) return needs_.run_state.publish_run_state();  // the page asks for the failure then
    // Lives until the function returns, so that the reconcile falls within it.
    auto const start = needs_.run_state.begin_start();
    (void)needs_.reconciler.reconcile(change, true, wait).ok();  // logs
}

}  // namespace tolmo
