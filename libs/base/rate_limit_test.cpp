#include "base/rate_limit.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(RateLimit, AdmitsOneEventInEachInterval) {
    using namespace std::chrono_literals;
    RateLimit events(1h);
    EXPECT_TRUE(events.admit());
    Clock::pass(59min);
    EXPECT_FALSE(events.admit());
    Clock::pass(1min);
    EXPECT_TRUE(events.admit()) << "the refused one has not extended it";

    Clock::pass(59min);
    events.restart();
    Clock::pass(59min);
    EXPECT_FALSE(events.admit());
}

}  // namespace
}  // namespace tolmo
