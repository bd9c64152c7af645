/*
 * Lets the page read the core's run state and its startup error, restart the core, change it for
 * another and update the geo data. The rows in core_commands tie a command's name to a function or
 * a method and say how its failure is reported. Both functions that replace the running core
 * announce RefreshBrask only after the core control has succeeded, so the page isn't told to
 * reload for a core that didn't change.
 */
#include "brask-tolmo-logging/log.h"
#include "cmd/commands.h"
#include "config/profile_list.h"
#include "core/geo_data_download.h"
#include "core/notify/page_events.h"
#include "core/runstate/run_state.h"
#include "feat/core_control.h"

namespace tolmo {

namespace {

Result<RunStateView> get_runtime_state(RunState& run_state, Wait const& wait) {
    return TRY(run_state.current_run_state(wait)).view();
}

Result<> restart_core(CoreControl& control, Config& config, PageEvents& events, Wait const& wait) {
    // Saving comes first but doesn't decide: a failure is logged and the restart goes on.
    if (auto saved = save_committed_profiles(config, wait); !saved)
        log_failure(LogCategory::Core, saved.failure());
    // On failure TRY returns here, before the refresh is announced.
    TRY(control.restart_core(wait, "the user wants it"));
    events.announce_refresh(TolmoEvent::RefreshBrask);
    return {};
}

// The call succeeds in any case; a failure is its result.
std::optional<CommandFailure> change_brask_core(CoreControl& control, PageEvents& events, Wait const& wait,
                                                std::string const& name) {
    log_info(LogCategory::Config, "changing core to {}", name);
    if (auto changed = control.change_core(name, wait); !changed) {
        auto const& failure = changed.failure();
        log_error(LogCategory::Core, "failed to change core: {}", failure.full());
        // The page learns of the failure twice, from this notice and from the returned value.
        events.post_notice(NoticeStatus::ConfigCoreChangeError, failure);
        return to_command_failure(failure,
                                  {.code = "CORE_CHANGE_FAILED", .with_causes = true, .proxy_code = true});
    }
    events.announce_refresh(TolmoEvent::RefreshBrask);
    events.post_notice(NoticeStatus::ConfigCoreChangeSuccess, name);
    // No value means that the change succeeded.
    return std::nullopt;
}

}  // namespace

std::span<Command const> core_commands() {
    // Static, since the returned span refers to these rows after the call.
    static constexpr Command rows[] = {
        command<get_runtime_state>("get_runtime_state")
            .fails_as_text()
            .doc(" Returns one coherent core/service snapshot instead of independently refreshed state."),
        command<&RunState::get_core_startup_error>("get_core_startup_error"),
        command<restart_core>("restart_core").fails("CORE_RESTART_FAILED").or_proxy_code(),
        command<change_brask_core>("change_brask_core", {"brask_core"}).may_fail(),
        command<&GeoDataDownload::update_geo_data>("update_geo_data").fails_as_text(),
    };
    return rows;
}

}  // namespace tolmo
