// The core's log, from wherever the core runs.
//
//     TRY(open_core_log(shell, run_state, service_core, wait));
#pragma once

#include "base/wait.h"

namespace tolmo {

class RunState;
class ServiceCore;
class Shell;

// Shows a copy of the whole log in the desktop's program for it.
Result<> open_core_log(Shell& shell, RunState& run_state, ServiceCore& service_core, Wait const& wait);

}  // namespace tolmo
