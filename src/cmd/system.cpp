/*
 * Offers facts about the machine and the program to the page, as values or as a report on the
 * clipboard, and starts the loopback tool with raised rights. Nothing is kept here between calls.
 */
#include "base/files.h"
#include "brask-tolmo-sysinfo/platform.h"
#include "cmd/commands.h"
#include "core/runstate/run_state.h"
#include "platform/elevation.h"
#include "platform/machine.h"
#include "shell/shell.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

Result<> export_diagnostic_info(Platform& platform, RunState& run_state, Shell& shell) {
    // The report includes the running mode as it is at this moment.
    return shell.desktop().copy(platform.report(text_of(run_state.get_running_mode())));
}

// The tool lets sandboxed Windows programs reach the loopback address. No build for Linux ships it.
Result<> invoke_uwp_tool(Wait const& wait) {
    auto const tool = TRY(app_resources_dir()) / "enableLoopback";
    // Looked up first, so that a missing tool ends in this message before any rights are asked
    // for.
    if (!stamp_of(tool)) return fail("enableLoopback exe not found");
    // Only a failure is passed on; what a successful run returns is dropped.
    TRY(run_elevated(tool, wait));
    return {};
}

}  // namespace

std::span<Command const> system_commands() {
    static constexpr Command rows[] = {
        command<&Platform::system_info>("get_system_info").fails_as_text(),
        command<&Platform::uptime>("get_app_uptime")
            .in_128_bits()
            .fails_as_text()
            .doc(" 获取应用的运行时间（毫秒）"),
        command<export_diagnostic_info>("export_diagnostic_info").fails_as_text(),
        command<invoke_uwp_tool>("invoke_uwp_tool"),
        command<host_name>("get_system_hostname"),
    };
    return rows;
}

}  // namespace tolmo
