/*
 * Checks, with a loop that never returns by itself, that a limit and a stopped wait end work, also
 * when limits are nested.
 */
#include "base/work_limit.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

using namespace std::chrono_literals;

Result<int> endless() {
    for (;;) spend_work();
}

TEST(WorkLimit, EndsWhatWouldNotEnd) {
    Wait const wait;
    EXPECT_TRUE(limit_work(10ms, wait, endless).failure().find<TimedOut>());
    EXPECT_EQ(limit_work(10ms, wait, [] { return Result<int>(1); }).take(), 1);
    // Far more than 4096 units, so look() runs again and must find no limit.
    for (int i = 0; i < 10'000'000; ++i) spend_work();  // no longer limited
    wait.stop();
    EXPECT_TRUE(limit_work(1h, wait, endless).failure().find<Stopped>());
}

TEST(WorkLimit, HoldsWithinALongerOne) {
    Wait const wait;
    auto const ended = limit_work(10ms, wait, [&]() -> Result<int> {
        // The inner hour is cut to the outer 10 ms; the second loop then ends at its next look.
        EXPECT_FALSE(limit_work(1h, wait, endless));
        return endless();
    });
    EXPECT_FALSE(ended);
}

}  // namespace
}  // namespace tolmo
