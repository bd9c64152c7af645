// The user's own script, which runs early in the start, before the core.
#pragma once

#include "base/threads.h"

namespace tolmo {

// Runs the script in its own folder; an empty path means none. Its output and exit code are ignored. Waits
// for it up to 30 seconds; a script that takes longer runs on as one of `tasks`.
Result<> run_startup_script(std::string const& script, Tasks& tasks, Wait const& wait);

}  // namespace tolmo
