/*
 * Stopping undoes a start in reverse: first the proxy guard, then the desktop's proxy, then the
 * core, all under the lifecycle lock.
 */
#include "core/manager/core_manager.h"

#include "core/proxy_control/proxy_control.h"

namespace tolmo {

Result<> CoreManager::stop_core(Wait const& wait) {
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    return stop_core_while_locked(held, wait);
}

Result<> CoreManager::stop_core_while_locked(LifecycleLock::Held const& held, Wait const& wait) {
    needs_.proxy.stop_guard_exclusive(wait);
    // If clearing fails, the core isn't stopped, so the desktop doesn't point at a port where
    // nothing listens.
    if (needs_.run_state.get_running_mode() != RunningMode::NotRunning)
        TRY(needs_.proxy.clear_with_retry(wait));
    return needs_.sidecar.stop_core_by_sidecar(held, wait);
}

// One lock covers both halves, so no other start or stop gets in between. A failed stop means that
// no start is tried.
Result<> CoreManager::restart_core_inner(Wait const& wait) {
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    TRY(stop_core_while_locked(held, wait));
    return start_core_inner(held, wait);
}

}  // namespace tolmo
