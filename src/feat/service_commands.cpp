#include "feat/service_commands.h"

#include <fmt/ranges.h>

#include "brask-tolmo-service-ipc/installer.h"
#include "core/manager/changes.h"
#include "core/manager/core_manager.h"
#include "core/service/privileged_actions.h"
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
    auto const only_setup = TRY(needs_.run_state.service_setup_lock.lock(wait));
    auto setup = ask_for_service_setup(action, wait);  // other changes go on meanwhile
    auto const reason = TRY(needs_.changes.make(
        TRY(needs_.config.begin_change(wait)), wait, [&](Change const&) -> Result<std::string> {
            auto const installed = needs_.manager.change_service(setup, wait);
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

}  // namespace tolmo
