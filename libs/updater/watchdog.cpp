/*
 * Runs a thread that takes the byte count once per period and stops the transfer's wait when the
 * count is below the minimum.
 */
#include "updater/watchdog.h"

namespace tolmo::updater {

// `start` is taken on the caller's thread, so a late start of the new thread doesn't lengthen the
// first period.
Watchdog::Watchdog(std::chrono::seconds period, std::uint64_t minimum, Wait const& outer)
    : period_(period),
      minimum_(minimum),
      wait_(outer),
      thread_("update-watchdog", [this, start = Clock::now()](Wait const& wait) { watch(start, wait); }) {}

void Watchdog::watch(Instant start, Wait const& wait) {
    for (; sleep_for(start + period_ - Clock::now(), wait); start = Clock::now()) {
        if (auto bytes = in_this_period_.exchange(0); bytes < minimum_) {
            // Stored before the stop, so that whoever sees the wait end finds the reason.
            too_few_ = static_cast<std::int64_t>(bytes);
            return wait_.stop();
        }
    }
}

std::optional<Failure> Watchdog::verdict() const {
    if (too_few_ < 0) return std::nullopt;
    return fail("only {} bytes in {}s", too_few_.load(), period_.count());
}

}  // namespace tolmo::updater
