#include <csignal>

#include <unistd.h>

#include "brask-tolmo-logging/core_log_buffer.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-service-ipc/execution.h"
#include "brask-tolmo-service-ipc/registration.h"
#include "brask-tolmo-task/retry.h"
#include "core/manager/core_manager.h"
#include "core/manager/sidecar.h"
#include "core/proxy_control/proxy_control.h"
#include "core/selection/chosen_nodes.h"
#include "core/service/privileged_actions.h"
#include "core/service/service_core.h"
#include "core/service/service_mode.h"
#include "enhance/runtime_generator.h"
#include "tracing-marlow/span.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

std::optional<pid_t> running_service() {
    auto const service = query_service_process();
    return service && service->pid > 0 ? std::optional(service->pid) : std::nullopt;
}

}  // namespace

Result<> CoreManager::stop_core(Wait const& wait, std::string_view reason) {
    Span span("stop_core");
    span.record("mode", text_of(needs_.run_state.get_running_mode()));
    if (needs_.exiting) end_start_wait();
    // A core that hangs must not hold up the end.
    needs_.chosen_nodes.keep_choices_of_panels(Wait(wait, 500ms));
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    if (needs_.run_state.get_running_mode() != RunningMode::NotRunning)
        log_info(LogCategory::Core, "Stopping the core: {}", reason);
    return stop_core_while_locked(held, wait);
}

Result<> CoreManager::stop_core_leaving_proxy(Wait const& wait) {
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    return stop_current_core(held, wait);
}

Result<> CoreManager::stop_core_while_locked(LifecycleLock::Held const& held, Wait const& wait) {
    if (needs_.run_state.get_running_mode() != RunningMode::NotRunning)
        TRY(needs_.proxy.clear_with_retry(wait));
    return stop_current_core(held, wait);
}

// The desktop goes on pointing at the core: otherwise, programs would connect directly meanwhile, and keep to that. If no other
// comes up, the end of the change turns the proxy off.
Result<> CoreManager::stop_core_for_next(LifecycleLock::Held const& held, Wait const& wait) {
    needs_.proxy.outdate_script();
    return stop_current_core(held, wait);
}

Result<> CoreManager::stop_current_core(LifecycleLock::Held const& held, Wait const& wait) {
    needs_.output.clear();
    auto const mode = needs_.run_state.get_running_mode();
    if (mode == RunningMode::NotRunning) return {};
    if (mode == RunningMode::Sidecar) return needs_.sidecar.stop_core_by_sidecar(held, wait);
    auto const stopped = needs_.service_core.stop_core_by_service(held, wait);
    // A stop that failed may have found out that the core has ended, or that the service runs another owner's instead.
    if (!stopped && needs_.run_state.get_running_mode() != RunningMode::NotRunning) return stopped;
    needs_.run_state.mark_core_not_running(held);
    return {};
}

Result<> CoreManager::restart_core_inner(Wait const& wait, std::string_view reason, OthersCore others) {
    needs_.chosen_nodes.keep_choices_of_panels(wait);
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    // The start needs this file. If it can't be written, the running core is better than none.
    if (core_is_ready()) TRY(needs_.generator.write_runtime_file());
    if (needs_.run_state.get_running_mode() == RunningMode::Service) {
        TRY(check_service_answers(wait));
        TRY(hand_over_before_restart(held, wait));
    }
    log_info(LogCategory::Core, "{} the core: {}", core_is_ready() ? "Restarting" : "Starting", reason);
    auto const start = needs_.run_state.begin_start();
    TRY(stop_core_for_next(held, wait));
    TRY(start_core_while_locked(held, wait, others));
    return core_is_ready() ? Result<>() : fail("core did not become ready after restart");
}

Result<> CoreManager::end_core(Wait const& wait) {
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    auto stopped = stop_current_core(held, Wait(wait, 3s));
    if (stopped || needs_.run_state.get_running_mode() != RunningMode::Service) return stopped;
    // The service hasn't stopped its core. But that runs as this user, so it can be ended from here. If that fails too, the
    // program ends all the same.
    retry_until_done({.attempts = 20, .delay = 100ms}, wait, [] {
        auto const ended = ensure_no_running_core();
        auto const* core = ended ? nullptr : ended.failure().find<CoreStillRunning>();
        if (core && core->user == getuid()) kill(core->pid, SIGTERM);
        return !core;
    });
    needs_.run_state.mark_core_not_running(held);
    return {};
}

Result<> CoreManager::change_service(ServiceSetup& setup, Wait const& wait) {
    auto const service = running_service();
    // Without the lock: this may take minutes, and meanwhile the core may end, or the user may quit.
    auto const changed = needs_.service.settle_after_service_operation(setup, wait);
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    // An installation, too, ends the service that ran before and starts a new one. The service's core ends with it, so the
    // core is still there only if the service is the same process as before.
    bool const is_same = service && running_service() == service;
    if (needs_.run_state.get_running_mode() == RunningMode::Service && !is_same)
        needs_.service_core.forget_ended_core(held, wait);
    if (changed && setup.action != PendingAction::Install) {
        log_info(LogCategory::Core, "Stopping the core: the companion service has changed");
        TRY(stop_core_while_locked(held, wait));
    }
    return changed;
}

}  // namespace tolmo
