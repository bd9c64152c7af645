/*
 * Checks both sides of merging triggers: many during a run give a single further run, yet the last
 * one still gets its run, even when the body throws.
 */
#include "brask-tolmo-task/triggered_task.h"

#include <gtest/gtest.h>

#include "tests/support/journal.h"

namespace tolmo {
namespace {

TEST(TriggeredTask, ManyTriggersDuringARunLeadToOneMore) {
    Journal<int> runs;
    Wait busy;
    TriggeredTask task(
        "trigger",
        [&](Wait const&) {
            runs.add(1);
            sleep_for(std::chrono::hours(1), busy);
        },
        [] {});
    task.trigger();
    runs.first(1);
    for (int i = 0; i < 10; ++i) task.trigger();
    // Ends the sleep of the first run, and lets the second pass through at once, as both use this
    // Wait.
    busy.stop();
    EXPECT_EQ(runs.first(2).size(), 2);
    std::this_thread::sleep_for(std::chrono::milliseconds(5));  // a third would begin at once
    EXPECT_EQ(runs.first(0).size(), 2);
}

TEST(TriggeredTask, LosesNoTrigger) {
    std::atomic<int> wanted = 0;
    std::atomic<int> done = 0;
    std::atomic<int> reports = 0;
    TriggeredTask task(
        "trigger",
        [&](Wait const&) {
            done = wanted.load();
            throw std::runtime_error("a bug");
        },
        [&] { ++reports; });
    report_exceptions_to([](auto&&...) {});
    for (int i = 1; i <= 1000; ++i) {
        wanted = i;
        task.trigger();
        while (i % 10 == 0 && done != i) std::this_thread::yield();  // hangs if one is lost
    }
    // The loop waits for 100 of the triggers. The body sets done before it throws, so the last
    // report may still be on its way here.
    EXPECT_GE(reports, 99);
    EXPECT_LE(reports, 1000);
    report_exceptions_to({});
}

}  // namespace
}  // namespace tolmo
