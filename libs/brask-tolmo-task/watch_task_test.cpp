/*
 * Follows which runs begin and end as values are set, cleared and replaced. The bodies write to
 * journals, from which the test learns how far the task's thread has come.
 */
#include "brask-tolmo-task/watch_task.h"

#include <gtest/gtest.h>

#include "tests/support/journal.h"

namespace tolmo {
namespace {

TEST(WatchTask, RunsWithTheLatestValueAndTellsRunsThatTheirsIsOutdated) {
    Journal<int> begun, outdated;
    WatchTask<int> task(
        "watch",
        [&](int value, Wait const& current) {
            begun.add(value);
            if (value == 0) throw std::runtime_error("a bug");
            sleep_for(std::chrono::hours(1), current);
            outdated.add(value);
        },
        [&](int value) { outdated.add(value); });
    task.set(1);
    EXPECT_EQ(begun.first(1), (std::vector{1}));
    task.set(std::nullopt);
    EXPECT_EQ(outdated.first(1), (std::vector{1}));

    task.set(0);
    // The 0 comes from the exception handler, since the body threw before its own entry.
    EXPECT_EQ(outdated.first(2), (std::vector{1, 0}));
    task.set(2);
    EXPECT_EQ(begun.first(3), (std::vector{1, 0, 2}));
}

TEST(WatchTask, SkipsWhatIsReplacedDuringARun) {
    Journal<int> begun;
    Wait busy;
    WatchTask<int> task(
        "watch",
        [&](int value, Wait const&) {
            begun.add(value);
            // This sleep ignores the run's own Wait, so set() can't cut it short: 2 is replaced
            // while run 1 still holds the thread.
            if (value == 1) sleep_for(std::chrono::hours(1), busy);
        },
        [](int) {});
    task.set(1);
    begun.first(1);
    task.set(2);
    task.set(std::nullopt);
    task.set(3);
    busy.stop();
    EXPECT_EQ(begun.first(2), (std::vector{1, 3}));
    task.set(4);
    EXPECT_EQ(begun.first(3), (std::vector{1, 3, 4}));
}

}  // namespace
}  // namespace tolmo
