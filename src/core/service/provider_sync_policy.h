// When the provider caches are copied from the service: at the earliest moment that was requested, and
// while some aren't ready, up to three more times. A policy for ScheduledTask.
#pragma once

#include "brask-tolmo-task/scheduled_task.h"

namespace tolmo {

struct ProviderSyncCounts {
    std::uint64_t synced = 0;   // local files that were replaced
    std::uint64_t pending = 0;  // providers that a later run may bring over
};

class ProviderSyncPolicy {
public:
    struct Requests {
        Instant earliest = Instant::max();
    };
    using Argument = std::uint32_t;  // the attempt: 1 for a requested run
    using Outcome = Result<ProviderSyncCounts>;

    void absorb(Requests requests, Instant now);
    ScheduleStep<Argument> next_step(Instant now);
    void after_run(Argument attempt, std::optional<Outcome> const& outcome, Instant now);

private:
    Instant due_ = Instant::max();
    Instant retry_at_ = Instant::max();
    Argument retry_attempt_ = 0;
};

}  // namespace tolmo
