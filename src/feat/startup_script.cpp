/*
 * Turns a script's path into a command, runs it as a task and waits a limited time for the result.
 * A path that can't be used and a program that can't be run are failures, while running out of
 * time only leaves a warning.
 */
#include "feat/startup_script.h"

#include "base/folder.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/latest_value.h"
#include "platform/child.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

constexpr auto time_limit = std::chrono::seconds(30);

Result<Program> script_command(std::string const& script) {
    // Compares the exact ending: "setup.sh" goes to bash, "setup.bat" to PowerShell, and
    // "setup.SH" is refused.
    bool const for_bash = script.ends_with(".sh");
    if (!for_bash && !script.ends_with(".ps1") && !script.ends_with(".bat"))
        return fail("unsupported script extension: {}", script);
    std::error_code failed;
    auto const file = std::filesystem::absolute(script, failed);
    if (!exists(file, failed)) return fail("script not found: {}", script);
    if (resolves_into(file, TRY(core_home_dir())))
        return fail("a subscription can write in the core's folder, so no script is run there: {}", script);
    return Program{.path = for_bash ? "bash" : "powershell",
                   .arguments = {file},
                   .folder = file.parent_path(),
                   .drops_output = true};
}

}  // namespace

Result<> run_startup_script(std::string const& script, Tasks& tasks, Wait const& wait) {
    if (script.empty()) return {};
    auto command = TRY(script_command(script));
    Wait const limited(wait, time_limit);
    // Shared with the task, which may set it after this function has returned.
    auto const outcome = std::make_shared<LatestValue<Result<ProgramResult>>>();
    tasks.run([outcome, command](Wait const& running) { outcome->set(run_program(command, running)); });
    // If the wait ends for another reason than time, nothing is logged and the result is still
    // success.
    if (auto ended = outcome->take(limited))
        TRY(ended->value);
    else if (limited.timed_out())
        log_warn(LogCategory::Setup,
                 "startup script is still running after {} seconds; continuing without it",
                 time_limit.count());
    return {};
}

}  // namespace tolmo
