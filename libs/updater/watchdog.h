// Ends a transfer that makes too little progress.
//
//     Watchdog watchdog(30s, 1 << 20, wait);
//     auto done = transfer([&](std::string_view piece) { watchdog.count(piece.size()); }, watchdog.wait());
//     if (!done) return watchdog.verdict().value_or(done.failure());
#pragma once

#include "base/threads.h"

namespace tolmo::updater {

class Watchdog {
public:
    Watchdog(std::chrono::seconds period, std::uint64_t minimum, Wait const& outer);

    void count(std::uint64_t bytes) { in_this_period_ += bytes; }
    // Ends with the outer wait, and after a period with less than the minimum.
    Wait const& wait() const { return wait_; }
    // Why the watchdog has ended the wait, if it has.
    std::optional<Failure> verdict() const;

private:
    void watch(Instant start, Wait const& wait);

    std::chrono::seconds const period_;
    std::uint64_t const minimum_;
    Wait const wait_;
    std::atomic<std::uint64_t> in_this_period_ = 0;
    std::atomic<std::int64_t> too_few_ = -1;
    LoopThread thread_;
};

}  // namespace tolmo::updater
