#include "feat/service_commands.h"

#include <fmt/ranges.h>

#include "brask-tolmo-service-ipc/installer.h"
#include "core/manager/changes.h"
#include "core/service/service_mode.h"
#include "feat/core_control.h"
#include "ipc/command_failure.h"

namespace tolmo {

namespace {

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
    auto const reason = TRY(needs_.changes.make(
        TRY(needs_.config.begin_change(wait)), wait, [&](Change const&) -> Result<std::string> {
            auto const installed = install_under_lifecycle_lock(action, wait);
            auto reason = installed ? "" : rejected_cores(installed.failure());
            return installed || !reason.empty() ? std::move(reason)
                                                : Result<std::string>(installed.failure());
        }));
    if (reason.empty()) return service_install::Installed{};

    if (auto const continued = needs_.control.continue_with_sidecar(reason, wait); !continued)
        return to_command_failure(
            continued.failure(), {.code = "SERVICE_SIDECAR_FAILED", .with_causes = true, .proxy_code = true});
    return service_install::Sidecar{reason};
}

Result<> ServiceCommands::install_under_lifecycle_lock(PendingAction action, Wait const& wait) {
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    // The service's core ends with the service, which even an install starts anew.
    if (action != PendingAction::Install || needs_.run_state.get_running_mode() == RunningMode::Service)
        TRY(needs_.manager.stop_core_while_locked(held, wait));
    return needs_.service.settle_after_service_operation(held, action, wait);
}

}  // namespace tolmo
