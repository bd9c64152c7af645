/*
 * Drives the policy with a simulated clock that jumps to each moment it asks for, and checks how
 * the core's times are read.
 */
#include "core/service/provider_sync_policy.h"

#include <gmock/gmock.h>

#include "core/service/provider_snapshot.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using namespace testing;

// The second and the attempt of each run until the policy rests, if all runs end alike.
std::vector<std::pair<int, int>> runs(ProviderSyncPolicy& policy,
                                      ProviderSyncPolicy::Outcome const& outcome) {
    std::vector<std::pair<int, int>> all;
    // The clock starts at zero. Instant::max() means that the policy has nothing left to do, and
    // the limit of ten runs ends the loop for one that would retry forever.
    for (Instant now; now != Instant::max() && all.size() < 10;) {
        auto const step = policy.next_step(now);
        if (!step.run_now) {
            now = step.look_again;
            continue;
        }
        all.emplace_back(now.time_since_epoch() / 1s, *step.run_now);
        policy.after_run(*step.run_now, outcome, now);
    }
    return all;
}

TEST(ProviderSyncPolicy, RunsAtTheEarliestRequestAndRetriesThreeTimes) {
    ProviderSyncPolicy policy;
    for (auto delay : {15s, 2s, 9s}) policy.absorb({Instant(delay)}, {});
    EXPECT_THAT(runs(policy, ProviderSyncCounts{.pending = 1}),
                ElementsAre(Pair(2, 1), Pair(17, 2), Pair(32, 3), Pair(47, 4)));
}

TEST(ProviderSyncPolicy, ARetryStaysAfterAFailedRunButNotAfterACompleteOne) {
    ProviderSyncPolicy failing;
    // Plans attempt 3 for second 15, so that the run requested for second 2 comes before it.
    failing.after_run(2, ProviderSyncCounts{.pending = 1}, {});
    failing.absorb({Instant(2s)}, {});
    auto succeeding = failing;
    EXPECT_THAT(runs(failing, fail("no")), ElementsAre(Pair(2, 1), Pair(15, 3)));
    EXPECT_THAT(runs(succeeding, ProviderSyncCounts{}), ElementsAre(Pair(2, 1)));
}

TEST(ProviderSnapshot, ReadsTheCoresTimes) {
    EXPECT_EQ(read_update_time("2024-05-01T12:00:00+08:00"), 1'714'536'000'000'000'000u);
    EXPECT_EQ(read_update_time("2024-05-01 04:00:00.0123456789Z"), 1'714'536'000'012'345'678u);
    // Year 1 lies before 1970, the fourth text has no offset, and 2263 is past the last nanosecond
    // that 63 bits can hold, in April 2262.
    for (auto const* text :
         {"", "never", "0001-01-01T00:00:00Z", "2024-05-01T12:00:00", "2263-01-01T00:00:00Z"})
        EXPECT_EQ(read_update_time(text), std::nullopt) << text;
}

}  // namespace
}  // namespace tolmo
