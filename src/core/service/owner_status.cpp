#include "core/service/owner_status.h"

#include "brask-tolmo-logging/log.h"

namespace tolmo {

bool OwnerStatusTracker::count_failed_sample() {
    failed_samples_ = (failed_samples_ + 1) % tolerated_samples;
    return failed_samples_ == 0;
}

bool OwnerStatusTracker::has_core_failed(ServiceStatusSnapshot const& status) {
    failed_samples_ = 0;
    if (restart_count_ && status.restart_count > *restart_count_)
        log_warn(LogCategory::Service, "service restarted the core ({} restarts so far); last exit: {}",
                 status.restart_count, status.last_core_exit_reason.value_or("unknown"));
    restart_count_ = status.restart_count;

    using enum ServiceState;
    bool const is_coming = status.service_state == Starting || status.service_state == RecoveringCore;
    samples_without_core_ = status.core_pid || is_coming ? 0 : samples_without_core_ + 1;
    return !status.desired_core_should_be_running || status.service_state == Fatal ||
           samples_without_core_ >= tolerated_samples;
}

}  // namespace tolmo
