#include "brask-tolmo-sysinfo/platform.h"
#include "cmd/commands.h"
#include "core/runstate/run_state.h"
#include "platform/machine.h"
#include "shell/shell.h"

namespace tolmo {

namespace {

Result<> export_diagnostic_info(Platform& platform, RunState& run_state, Shell& shell) {
    return shell.desktop().copy(platform.report(text_of(run_state.get_running_mode())));
}

}  // namespace

std::span<Command const> system_commands() {
    static constexpr Command rows[] = {
        command<&Platform::system_info>("get_system_info").fails_as_text(),
        command<&Platform::uptime>("get_app_uptime").fails_as_text().doc(" 获取应用的运行时间（毫秒）"),
        command<export_diagnostic_info>("export_diagnostic_info").fails_as_text(),
        command<host_name>("get_system_hostname"),
    };
    return rows;
}

}  // namespace tolmo
