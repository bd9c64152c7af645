/*
 * Checks which starts take effect and when they expire, on a clock that the test moves itself.
 */
#include "brask-tolmo-task/countdown.h"

#include <gtest/gtest.h>

#include "tests/support/journal.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;

TEST(Countdown, KeepsItsFirstStartUntilItIsCancelled) {
    Journal<std::uint64_t> begun, expired;
    std::atomic<Duration> length{10min};
    Countdown countdown("countdown",
                        {.accept = [](std::uint64_t token) { return token != 13; },
                         .length =
                             [&](std::uint64_t token) {
                                 begun.add(token);
                                 return length.load();
                             },
                         .expired = [&](std::uint64_t token, Wait const&) { expired.add(token); }});
    countdown.cancel();
    countdown.start(13);
    countdown.start(1);
    EXPECT_EQ(begun.first(1), (std::vector<std::uint64_t>{1}));
    Clock::pass(6min);
    // Dropped, as 1 is still counting: after 6 + 5 minutes its 10 are over, whereas a countdown
    // begun anew here would have 5 left.
    countdown.start(2);
    Clock::pass(5min);
    EXPECT_EQ(expired.first(1), (std::vector<std::uint64_t>{1}));

    countdown.start(3);
    begun.first(2);
    length = 1min;
    countdown.cancel();
    countdown.start(4);
    // A token enters the journal after its begin was taken, so the minute that follows covers the
    // whole countdown of 4.
    EXPECT_EQ(begun.first(3), (std::vector<std::uint64_t>{1, 3, 4}));
    Clock::pass(1min);
    EXPECT_EQ(expired.first(2), (std::vector<std::uint64_t>{1, 4}));
}

}  // namespace
}  // namespace tolmo
