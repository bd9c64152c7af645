#include "core/manager/core_manager.h"

namespace tolmo {

Result<> CoreManager::stop_core(Wait const& wait) {
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    return stop_core_while_locked(held, wait);
}

Result<> CoreManager::stop_core_while_locked(LifecycleLock::Held const& held, Wait const& wait) {
    return needs_.sidecar.stop_core_by_sidecar(held, wait);
}

Result<> CoreManager::restart_core_inner(Wait const& wait) {
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    TRY(stop_core_while_locked(held, wait));
    return start_core_inner(held, wait);
}

}  // namespace tolmo
