/*
 * Ties the service commands to `ServiceCommands`, `CoreControl` and `ServiceFiles`, and gives
 * those that change the service or fall back to the sidecar a failure code of their own. Install,
 * reinstall and repair share one path and differ only in the action they pass on.
 */
#include "cmd/commands.h"
#include "core/service/service_files.h"
#include "feat/core_control.h"
#include "feat/service_commands.h"

namespace tolmo {

namespace {

// The action is a template argument, so each instance is a function of its own that can stand in
// the table, and the page has no action to send.
template <PendingAction action>
Result<ServiceInstallOutcome> run_service_command(ServiceCommands& commands, Wait const& wait) {
    return commands.run_service_command(action, wait);
}

Result<> continue_with_sidecar(CoreControl& control, Wait const& wait) {
    // The command takes no arguments from the page, hence the empty optional.
    return control.continue_with_sidecar(std::nullopt, wait);
}

}  // namespace

std::span<Command const> service_commands() {
    using enum PendingAction;
    static constexpr Command rows[] = {
        command<run_service_command<Install>>("install_service")
            .fails("SERVICE_INSTALL_FAILED")
            .or_proxy_code(),
        command<run_service_command<Reinstall>>("reinstall_service")
            .fails("SERVICE_REINSTALL_FAILED")
            .or_proxy_code(),
        command<run_service_command<ForceReinstall>>("repair_service")
            .fails("SERVICE_REPAIR_FAILED")
            .or_proxy_code(),
        command<&CoreControl::uninstall_service_and_start_sidecar>("uninstall_service")
            .fails("SERVICE_UNINSTALL_FAILED")
            .or_proxy_code(),
        command<continue_with_sidecar>("continue_with_sidecar")
            .fails("SERVICE_SIDECAR_FAILED")
            .or_proxy_code(),
        command<&ServiceFiles::sync_runtime_providers>("sync_runtime_providers"),
    };
    return rows;
}

}  // namespace tolmo
