/*
 * Keeps two moments, that of the earliest request and that of the next retry, and runs at
 * whichever comes first. next_step clears the moments that have passed before it returns a run,
 * and after_run then sets, drops or keeps the retry by how that run went.
 */
#include "core/service/provider_sync_policy.h"

#include "brask-tolmo-logging/log.h"

namespace tolmo {

namespace {
constexpr std::uint32_t max_attempts = 4;
constexpr auto retry_delay = std::chrono::seconds(15);
constexpr auto never = Instant::max();
}  // namespace

void ProviderSyncPolicy::absorb(Requests requests, Instant) { due_ = std::min(due_, requests.earliest); }

ScheduleStep<std::uint32_t> ProviderSyncPolicy::next_step(Instant now) {
    if (auto const next = std::min(due_, retry_at_); next > now) return {.look_again = next};
    // A retry that is due together with a request gives way to it, and the run counts as attempt
    // 1.
    if (retry_at_ <= now) retry_at_ = never;
    if (due_ > now) return {.run_now = retry_attempt_};
    due_ = never;
    return {.run_now = 1};
}

void ProviderSyncPolicy::after_run(Argument attempt, std::optional<Outcome> const& outcome, Instant now) {
    if (!outcome) return log_error(LogCategory::Service, "provider cache sync panicked");
    // A failed run leaves retry_at_ alone, so a retry planned earlier still takes place.
    if (!*outcome)
        return log_warn(LogCategory::Service, "failed to sync provider caches from the service: {}",
                        outcome->failure().full());
    auto const pending = (*outcome)->pending;
    if (pending == 0) {
        retry_at_ = never;
    } else if (attempt < max_attempts) {
        log_info(LogCategory::Service, "{} provider caches are not ready yet; retrying", pending);
        retry_at_ = now + retry_delay;
        retry_attempt_ = attempt + 1;
    } else {
        log_warn(LogCategory::Service, "{} provider caches were not synced", pending);
    }
}

}  // namespace tolmo
