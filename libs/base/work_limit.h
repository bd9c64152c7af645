// Ends work on a foreign text that takes too long, at whatever it is just then.
//
//     return limit_work(10s, wait, [&]() -> Result<IRuntime> { … });     // at most ten seconds of processor time
//
// All that a long loop may pass through calls spend_work(). The tree of values does for each look-up and copy, so hardly
// any other code needs to. There the end comes as an exception: what such work holds must let go of it by itself.
#pragma once

#include "base/wait.h"

namespace tolmo {

struct WorkEnded {};

namespace work_limit {

extern constinit thread_local std::int64_t unlooked;  // how much may be done before the next look at the time
void look();

class Active {
public:
    Active(Duration limit, Wait const& wait);
    ~Active();
    Active(Active const&) = delete;
    Active& operator=(Active const&) = delete;

private:
    friend void look();
    Duration const end_;  // of the thread's processor time
    Wait const& wait_;
    Active const* const outer_;
};

}  // namespace work_limit

// Does nothing outside of limit_work(). One unit is about a look-up in a mapping.
inline void spend_work(std::size_t units = 1) {
    work_limit::unlooked -= static_cast<std::int64_t>(units);
    if (work_limit::unlooked < 0) [[unlikely]]
        work_limit::look();
}

// Fails with TimedOut if `work` takes longer, and with the wait's failure once that has ended. The time of other processes and
// threads, and the time in which it waits for them, doesn't count.
template <class Work>
auto limit_work(Duration limit, Wait const& wait, Work work) -> std::invoke_result_t<Work> {
    work_limit::Active const active(limit, wait);
    try {
        return work();
    } catch (WorkEnded const&) {
        return wait.ended() ? wait.failure() : Failure(TimedOut());
    }
}

}  // namespace tolmo
