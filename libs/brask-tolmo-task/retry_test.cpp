/*
 * Runs the helpers with tries that succeed, fail or give up at a known point, and compares the
 * results and the number of calls.
 */
#include "brask-tolmo-task/retry.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

using namespace std::chrono_literals;

TEST(Retry, GivesTheFirstSuccessOrTheLastFailure) {
    struct {
        RetryPolicy policy;
        // Indexes count from 0, and 9 is beyond the reach of these policies, so it means never.
        // The fourth row fails at 0 and gives up at 1, which makes 2 of its 3 tries.
        std::uint64_t succeeds_at, gives_up_at, tries;
    } const cases[] = {
        {{.attempts = 3}, 0, 9, 1}, {{.attempts = 3}, 2, 9, 3}, {{.attempts = 3}, 9, 9, 3},
        {{.attempts = 3}, 9, 1, 2}, {{.attempts = 0}, 0, 9, 0},
    };
    for (auto const& [policy, succeeds_at, gives_up_at, tries] : cases) {
        std::uint64_t tried = 0;
        auto result = retry(policy, Wait(), [&](Attempt& attempt) -> Result<std::uint64_t> {
            EXPECT_EQ(attempt.index, tried++);
            if (attempt.index == succeeds_at) return attempt.index;
            attempt.give_up = attempt.index == gives_up_at;
            return fail("try {}", attempt.index);
        });
        EXPECT_EQ(tried, tries);
        if (tries == 0)
            EXPECT_TRUE(result.failure().find<NoAttempts>());
        else if (succeeds_at < tries)
            EXPECT_EQ(*result, succeeds_at);
        else
            EXPECT_EQ(result.failure().message(), fmt::format("try {}", tries - 1));
    }
}

TEST(Retry, PausesOnlyBetweenTriesAndEndsWithItsWait) {
    // The retries sleep on the test's own thread, so another one has to move the clock. The
    // jthread is told to stop and joined when the test ends.
    std::jthread time([](std::stop_token const& stop) {
        while (!stop.stop_requested()) {
            Clock::pass(1s);
            std::this_thread::yield();
        }
    });
    std::vector<Instant> tries;
    EXPECT_FALSE(retry_until_done({.attempts = 3, .delay = 1h}, Wait(), [&] {
        tries.push_back(Clock::now());
        return false;
    }));
    ASSERT_EQ(tries.size(), 3);
    EXPECT_GE(tries[1] - tries[0], 1h);
    EXPECT_GE(tries[2] - tries[1], 1h);

    Wait limit(90min);
    std::uint64_t tried = 0;
    EXPECT_FALSE(retry({.attempts = 100, .delay = 1h}, limit, [&](Attempt&) -> Result<> {
        ++tried;
        return fail("not yet");
    }));
    // The pause after a second try would end at 120 minutes or later, past the limit of 90. The
    // clock may also pass the limit before that try, so there can be fewer.
    EXPECT_LE(tried, 2u);
    EXPECT_TRUE(limit.timed_out());
}

TEST(Retry, TriesAlternativesInTheirOrder) {
    std::string tried;
    auto attempt = [&](char alternative) -> Result<char> {
        tried += alternative;
        if (alternative == 'b') return alternative;
        return fail("{}", alternative);
    };
    EXPECT_EQ(*try_alternatives(std::array{'a', 'b', 'c'}, attempt), 'b');
    EXPECT_EQ(try_alternatives(std::array{'c', 'd'}, attempt).failure().message(), "d");
    // The first call stops at b; c comes from the second.
    EXPECT_EQ(tried, "abcd");
}

}  // namespace
}  // namespace tolmo
