#include "core/service/owner_status.h"

#include "brask-tolmo-logging/log.h"

namespace tolmo {

bool OwnerStatusTracker::count_failed_sample() {
    failed_samples_ = (failed_samples_ + 1) % tolerated_samples;
    return failed_samples_ == 0;
}

bool OwnerStatusTracker::has_core_failed(ServiceStatusSnapshot const& status) {
    failed_samples_ = 0;
    using enum ServiceState;
    bool const is_coming = status.service_state == Starting || status.service_state == RecoveringCore;
    samples_without_core_ = status.core_pid || is_coming ? 0 : samples_without_core_ + 1;
    return !status.desired_core_should_be_running || status.service_state == Fatal ||
           samples_without_core_ >= tolerated_samples;
}

bool OwnerStatusTracker::has_restarted_core_lasted(ServiceStatusSnapshot const& status) {
    if (status.restart_count <= restart_count_) return status.core_pid && std::exchange(has_new_core_, false);
    log_warn(LogCategory::Service, "service restarted the core ({} restarts so far); last exit: {}",
             status.restart_count, status.last_core_exit_reason.value_or("unknown"));
    restart_count_ = status.restart_count;
    has_new_core_ = true;
    return false;
}

}  // namespace tolmo
