// Judges the service's status reports, one after the other, for one owner session.
//
//     OwnerStatusTracker tracker;
//     if (tracker.has_core_failed(snapshot)) recover(OwnerLossReason::SameOwnerFailure);
#pragma once

#include "brask-tolmo-service-ipc/records.h"

namespace tolmo {

class OwnerStatusTracker {
public:
    static constexpr int tolerated_samples = 3;

    // For a request that brought no usable answer. True for every third in a row: then ask the core itself.
    bool count_failed_sample();
    // Whether the next request should follow soon: some have failed, and it isn't the core's turn yet.
    bool is_in_doubt() const { return failed_samples_ > 0; }

    // These are for each snapshot of our own session.
    bool has_core_failed(ServiceStatusSnapshot const& status);
    // Once for each core that the service has started in the place of an ended one, if it has lived until the next
    // snapshot: one that ends again and again is up to the service. Logs each restart.
    bool has_restarted_core_lasted(ServiceStatusSnapshot const& status);

private:
    int failed_samples_ = 0;
    int samples_without_core_ = 0;
    std::uint32_t restart_count_ = 0;  // a start begins at 0
    bool has_new_core_ = false;
};

}  // namespace tolmo
