#include "feat/core_log.h"

#include "base/files.h"
#include "core/service/service_core.h"
#include "feat/open_log.h"
#include "utils/dirs.h"

namespace tolmo {

Result<> open_core_log(Shell& shell, RunState& run_state, ServiceCore& service_core, Wait const& wait) {
    bool const service_runs_core = run_state.get_running_mode() == RunningMode::Service;
    auto const log = TRY(core_log_file_path(service_runs_core));
    if (service_runs_core)
        TRY(save_file_atomically(log, TRY(service_core.get_core_log_snapshot_by_service(wait)),
                                 {.lasting = false}));
    return open_log_copy(shell, log);
}

}  // namespace tolmo
