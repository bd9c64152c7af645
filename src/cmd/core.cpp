#include "cmd/commands.h"
#include "core/runstate/run_state.h"
#include "feat/core_control.h"

namespace tolmo {

namespace {

Result<RunStateView> get_runtime_state(RunState& run_state, Wait const& wait) {
    return TRY(run_state.current_run_state(wait)).view();
}

}  // namespace

std::span<Command const> core_commands() {
    static constexpr Command rows[] = {
        command<get_runtime_state>("get_runtime_state")
            .fails_as_text()
            .doc(" Returns one coherent core/service snapshot instead of independently refreshed state."),
        command<&RunState::get_core_startup_error>("get_core_startup_error"),
        command<&CoreControl::restart_core>("restart_core"),
    };
    return rows;
}

}  // namespace tolmo
