// Admits at most one event in each interval, from any thread:
//
//     RateLimit clicks{300ms};
//     if (!clicks.admit()) return;
#pragma once

#include <atomic>

#include "base/clock.h"

namespace tolmo {

class RateLimit {
public:
    explicit RateLimit(Duration interval) : interval_(interval) {}

    // A refused event doesn't extend the interval.
    bool admit() {
        auto const now = Clock::now();
        auto next = next_.load();
        return now >= next && next_.compare_exchange_strong(next, now + interval_);
    }

    // For an event that is let through anyway.
    void restart() { next_ = Clock::now() + interval_; }

private:
    Duration const interval_;
    std::atomic<Instant> next_ = Instant::min();
};

}  // namespace tolmo
