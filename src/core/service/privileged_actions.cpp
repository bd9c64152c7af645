#include "core/service/privileged_actions.h"

#include "base/files.h"
#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-service-ipc/registration.h"
#include "platform/elevation.h"
#include "platform/folders.h"
#include "utils/core_program.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

Result<std::filesystem::path> setup_program(std::string_view name) {
    return TRY(service_exe_path()).replace_filename(name);
}

std::string install_prompt() { return std::string(translate("service.adminInstallPrompt")); }

Result<Program> privileged_install() {
    std::vector<CoreEntry> cores;
    for (auto const name : service_cores) cores.push_back({std::string(name), TRY(core_program(name))});
    return service_installer(TRY(setup_program(service_installer_program)), cores, false, install_prompt());
}

Result<Program> privileged_uninstall() {
    auto const uninstaller = TRY(setup_program(service_uninstaller_program));
    if (!stamp_of(uninstaller)) return fail("uninstaller not found: {}", shown(uninstaller));
    return elevated({.path = uninstaller});
}

Result<> finish(ServiceSetup& setup, Wait const& wait) {
    auto run = TRY(TRY(std::move(setup.program)).finish(wait));
    if (setup.action != PendingAction::Uninstall) return check_installation(run);
    auto const code = *with_elevation_code(std::move(run)).code;
    if (code == 0) return {};
    auto const failed = fail("failed to uninstall service with status {}", code);
    return code == not_elevated_code ? Failure(RightsNotGranted()).context(failed) : failed;
}

// In the order of PendingAction.
struct Row {
    std::string_view label, log_line;
};
constexpr Row rows[] = {
    {"install service", "install service"},
    {"uninstall service", "uninstall service"},
    {"reinstall service", "reinstall service"},
    {"force reinstall service", "用户请求强制重装服务"},
};

}  // namespace

ServiceSetup ask_for_service_setup(PendingAction action, Wait const& wait) {
    log_info(LogCategory::Service, "{}", rows[std::to_underlying(action)].log_line);
    auto const start = [&]() -> Result<PausingProgram> {
        auto const uninstalls = action == PendingAction::Uninstall;
        return PausingProgram::start(TRY(uninstalls ? privileged_uninstall() : privileged_install()),
                                     service_setup_pause, wait);
    };
    return {action, start()};
}

Result<> run_privileged_service_action(ServiceSetup& setup, Wait const& wait) {
    auto done = finish(setup, wait);
    if (!done && setup.action == PendingAction::ForceReinstall)
        log_error(LogCategory::Service, "强制重装服务失败: {}", done.failure().message());
    return std::move(done).context("{} failed", rows[std::to_underlying(setup.action)].label);
}

Result<> run_service_installer(std::vector<CoreEntry> const& cores, bool core_only, Wait const& wait) {
    return launch_service_installer(TRY(setup_program(service_installer_program)), cores, core_only,
                                    install_prompt(), wait);
}

Result<std::filesystem::path> resolve_service_core_path(std::string_view core) {
    auto const ours = TRY(core_program(core).context(
        "failed to locate the current executable while resolving Service core {}", core));
    auto const copy = service_state_folder() / core;
    return is_as_old_as_own_program(ours) && !is_missing(copy) ? copy : ours;
}

}  // namespace tolmo
