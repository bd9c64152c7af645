// Shows the program's folders and logs to the user, in the programs that the desktop has for them. Each
// function waits for the event loop.
#pragma once

#include <filesystem>

#include "base/wait.h"

namespace tolmo {

class Shell;

Result<> open_path(Shell& shell, std::filesystem::path const& path);

Result<> open_app_dir(Shell& shell, Wait const&);
Result<> open_logs_dir(Shell& shell, Wait const&);
// The folder of the program's executable, where the cores lie too.
Result<> open_core_dir(Shell& shell, Wait const&);

// Opens a copy, since the log itself keeps growing and is renamed when it is full. The copy stays in the
// folder "temp" beside the log.
Result<> open_log_copy(Shell& shell, std::filesystem::path const& log);
Result<> open_app_log(Shell& shell, Wait const&);

}  // namespace tolmo
