// The one clock of the program. It goes on while the machine sleeps, and tests move it ahead.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <thread>

namespace tolmo {

using Duration = std::chrono::nanoseconds;

struct Clock {
    using duration = Duration;
    using rep = duration::rep;
    using period = duration::period;
    using time_point = std::chrono::time_point<Clock>;
    static constexpr bool is_steady = true;

    static time_point now();
    // Makes the time jump: whatever was due in between is due now.
    static void pass(Duration ahead);
};

using Instant = Clock::time_point;

// `Instant::max()`, which never comes, if it is further away than the clock can count.
inline Instant later(Instant start, Duration time) {
    return time > Instant::max() - start ? Instant::max() : start + time;
}

// Runs a callback at an instant, on the clock's own thread, so it must be short and never wait.
// Destroying the timer cancels it; a callback that has begun may still be running then.
class Timer {
public:
    Timer() = default;
    Timer(Instant when, std::function<void()> call);
    ~Timer();
    Timer(Timer&&) noexcept;
    Timer& operator=(Timer&&) noexcept;

private:
    std::uint64_t id_ = 0;  // 0: nothing to cancel
    Instant when_{};
};

}  // namespace tolmo
