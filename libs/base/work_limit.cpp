/*
 * Keeps a budget of units for the thread and, when it runs out, compares the processor time used
 * with the end of the innermost limit. Limits form a stack linked through `active`, so they must
 * be destroyed in the reverse order of their making.
 */
#include "base/work_limit.h"

#include <algorithm>
#include <ctime>

namespace tolmo::work_limit {

namespace {

constexpr std::int64_t between_looks = 4096;

constinit thread_local Active const* active = nullptr;

Duration processor_time() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

}  // namespace

constinit thread_local std::int64_t unlooked = 0;

// `active` still names the outer limit while end_ is computed, so an inner limit never ends later
// than the outer one.
Active::Active(Duration limit, Wait const& wait)
    : end_(std::min(processor_time() + limit, active ? active->end_ : Duration::max())),
      wait_(wait),
      outer_(std::exchange(active, this)) {
    unlooked = between_looks;
}
Active::~Active() { active = outer_; }

void look() {
    unlooked = active ? between_looks : INT64_MAX;
    if (active && (active->wait_.ended() || processor_time() > active->end_)) throw WorkEnded();
}

}  // namespace tolmo::work_limit
