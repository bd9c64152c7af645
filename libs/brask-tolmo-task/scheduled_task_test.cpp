#include "brask-tolmo-task/scheduled_task.h"

#include <gtest/gtest.h>

#include "tests/support/journal.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;

// The earliest request counts; what failed is tried again after a quarter of an hour.
struct Policy {
    using Requests = std::optional<Instant>;
    using Argument = std::string;
    using Outcome = Result<>;

    void absorb(Requests requested, Instant) {
        if (requested) next = std::min(next, *requested);
    }
    ScheduleStep<Argument> next_step(Instant now) {
        if (next > now) return {.look_again = next};
        next = Instant::max();
        return {.run_now = std::exchange(reason, "requested")};
    }
    void after_run(Argument const&, std::optional<Outcome> outcome, Instant now) {
        if (outcome && *outcome) return;
        reason = outcome ? "failed" : "threw";
        next = now + 15min;
    }

    Instant next = Instant::max();
    std::string reason = "requested";
};

TEST(ScheduledTask, RunsWhenItsPolicySaysSo) {
    Journal<std::pair<std::string, int>> runs;  // with the minutes since the start
    auto start = Clock::now();
    ScheduledTask<Policy> task("schedule", {}, [&](std::string const& reason, Wait const&) -> Result<> {
        runs.add({reason, (Clock::now() - start) / 1min});
        if (reason == "requested") return fail("not yet");
        if (reason == "failed") throw std::runtime_error("a bug");
        return {};
    });
    auto request = [&](Duration after) {
        task.request([&](std::optional<Instant>& earliest) {
            if (earliest && *earliest <= start + after) return false;
            earliest = start + after;
            return true;
        });
    };
    report_exceptions_to([](auto&&...) {});
    request(10min);
    request(2min);
    request(5min);
    Clock::pass(1min);
    Clock::pass(2min);
    EXPECT_EQ(runs.first(1), (std::vector<std::pair<std::string, int>>{{"requested", 3}}));
    // The policy plans the next run only after this one has ended, so the time has to go on.
    while (runs.first(0).size() < 3) {
        Clock::pass(1s);
        std::this_thread::yield();
    }
    auto all = runs.first(3);
    EXPECT_EQ(all[1].first, "failed");
    EXPECT_GE(all[1].second, 18);
    EXPECT_EQ(all[2].first, "threw");
    EXPECT_GE(all[2].second, all[1].second + 15);
    report_exceptions_to({});
}

}  // namespace
}  // namespace tolmo
