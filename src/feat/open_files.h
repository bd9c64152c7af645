// Opens the program's folders and logs in the programs that the desktop has for them.
//
//     TRY(open_logs_dir(shell, wait));
//
// Each function waits for the event loop.
#pragma once

#include <filesystem>

#include "base/wait.h"

namespace tolmo {

class RunState;
class ServiceCore;
class Shell;

Result<> open_path(Shell& shell, std::filesystem::path const& path);

Result<> open_app_dir(Shell& shell, Wait const&);
Result<> open_logs_dir(Shell& shell, Wait const&);
// Where the cores lie (utils/core_program.h).
Result<> open_core_dir(Shell& shell, Wait const&);

// These open a copy, since the log itself keeps growing and is renamed when it is full. The copy stays in the
// folder "temp" beside the log.
Result<> open_app_log(Shell& shell, Wait const&);
// The log of the core, or of the service that runs it.
Result<> open_core_log(Shell& shell, RunState& run_state, ServiceCore& service_core, Wait const& wait);

}  // namespace tolmo
