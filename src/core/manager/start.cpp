/*
 * A start holds the lifecycle lock throughout, brings the core up as a child and only then applies
 * the proxy. start_core_inner() needs the lock held already, which lets a restart stop and start
 * under one lock.
 */
#include "core/manager/core_manager.h"

namespace tolmo {

Result<> CoreManager::start_core(Wait const& wait) {
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    return start_core_inner(held, wait);
}

Result<> CoreManager::start_core_inner(LifecycleLock::Held const& held, Wait const& wait) {
    // With a core running, in whatever mode, this succeeds at once and leaves the proxy as it is.
    if (needs_.run_state.get_running_mode() != RunningMode::NotRunning) return {};
    TRY(needs_.sidecar.start_core_by_sidecar(held, wait));
    return apply_proxy_after_start(held, wait);
}

}  // namespace tolmo
