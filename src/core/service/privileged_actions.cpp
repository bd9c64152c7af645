#include "core/service/privileged_actions.h"

#include "base/files.h"
#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/log.h"
#include "platform/elevation.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

Result<> privileged_install(Wait const& wait) {
    std::vector<CoreEntry> cores;
    for (auto const name : service_cores) cores.push_back({std::string(name), TRY(sibling_program(name))});
    return run_service_installer(cores, false, wait);
}

Result<> privileged_uninstall(Wait const& wait) {
    log_info(LogCategory::Service, "uninstall service");
    auto const uninstaller = TRY(service_exe_path()).replace_filename(service_uninstaller_program);
    if (!stamp_of(uninstaller)) return fail("uninstaller not found: {}", shown(uninstaller));
    if (auto const code = TRY(run_elevated(uninstaller, wait)); code != 0)
        return fail("failed to uninstall service with status {}", code);
    return {};
}

Result<> privileged_reinstall(Wait const& wait) {
    log_info(LogCategory::Service, "reinstall service");
    return privileged_install(wait);
}

Result<> privileged_force_reinstall(Wait const& wait) {
    log_info(LogCategory::Service, "用户请求强制重装服务");
    auto installed = privileged_install(wait);
    if (!installed) log_error(LogCategory::Service, "强制重装服务失败: {}", installed.failure().message());
    return installed;
}

}  // namespace

Result<> run_privileged_service_action(PendingAction action, Wait const& wait) {
    switch (action) {
        case PendingAction::Install:
            return privileged_install(wait).context("install service failed");
        case PendingAction::Uninstall:
            return privileged_uninstall(wait).context("uninstall service failed");
        case PendingAction::Reinstall:
            return privileged_reinstall(wait).context("reinstall service failed");
        case PendingAction::ForceReinstall:
            return privileged_force_reinstall(wait).context("force reinstall service failed");
    }
    std::unreachable();
}

Result<> run_service_installer(std::vector<CoreEntry> const& cores, bool core_only, Wait const& wait) {
    auto const installer = TRY(service_exe_path()).replace_filename(service_installer_program);
    return launch_service_installer(installer, cores, core_only,
                                    std::string(translate("service.adminInstallPrompt")), wait);
}

Result<std::filesystem::path> resolve_service_core_path(std::string_view core) {
    return sibling_program(core).context(
        "failed to locate the current executable while resolving Service core {}", core);
}

}  // namespace tolmo
