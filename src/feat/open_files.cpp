#include "feat/open_files.h"

#include <fmt/chrono.h>

#include "base/files.h"
#include "base/unix_time.h"
#include "brask-tolmo-faults/fault.h"
#include "config/tolmo.h"
#include "core/service/service_core.h"
#include "platform/folders.h"
#include "shell/shell.h"
#include "utils/core_program.h"
#include "utils/dirs.h"

namespace tolmo {

using std::filesystem::path;

namespace {

Result<path> make_log_snapshot(path const& log) {
    if (!log.has_parent_path()) return fail("Invalid log path");
    auto const folder = log.parent_path() / "temp";
    if (auto made = make_private_folder(folder); !made)
        return retold(made.failure(), "failed to create log snapshot directory {}: {}", shown(folder),
                      made.failure().full());
    auto const snapshot =
        folder / fmt::format("{}_{:%Y-%m-%d_%H-%M-%S}.log", shown(log.stem()), local_time());
    std::error_code error;
    copy_file(log, snapshot, std::filesystem::copy_options::overwrite_existing, error);
    if (error)
        return fail("failed to copy log snapshot from {} to {}: {}", shown(log), shown(snapshot),
                    error.message());
    return snapshot;
}

Result<> open_log_copy(Shell& shell, path const& log) {
    return open_path(shell, TRY(make_log_snapshot(log)));
}

}  // namespace

Result<> open_path(Shell& shell, path const& path) {
    return shell.ask([&] { return shell.desktop().open(path); });
}

Result<> open_app_dir(Shell& shell, Wait const&) { return open_path(shell, TRY(app_home_dir())); }
Result<> open_logs_dir(Shell& shell, Wait const&) { return open_path(shell, TRY(app_logs_dir())); }

Result<> open_core_dir(Shell& shell, Wait const&) {
    return open_path(shell, TRY(core_place(core_builds.front())).parent_path());
}

Result<> open_app_log(Shell& shell, Wait const&) { return open_log_copy(shell, TRY(app_log_file_path())); }

Result<> open_core_log(Shell& shell, RunState& run_state, ServiceCore& service_core, Wait const& wait) {
    bool const service_runs_core = run_state.get_running_mode() == RunningMode::Service;
    auto const log = TRY(core_log_file_path(service_runs_core));
    if (service_runs_core)
        TRY(save_file_atomically(log, TRY(service_core.get_core_log_snapshot_by_service(wait)),
                                 {.lasting = false}));
    return open_log_copy(shell, log);
}

}  // namespace tolmo
