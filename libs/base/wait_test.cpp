/*
 * Checks that waits end for the right reason, and that polls, locks and background tasks heed
 * them. The tests use real threads and pipes, and where order matters they watch what a thread
 * does and don't guess how long it takes. Some change a setting of the whole process, such as the
 * limit on open files, and put it back for the tests that follow.
 */
#include "base/wait.h"
#include "base/files.h"
#include "base/locks.h"
#include "base/threads.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/resource.h>
#include <unistd.h>

namespace tolmo {
namespace {

using namespace std::chrono_literals;

TEST(Wait, EndsWithItsDeadlineItsOuterWaitOrAStop) {
    Wait outer;
    Wait inner(outer, 1h);
    Wait innermost(inner, 2h);
    EXPECT_FALSE(innermost.ended());
    // Past the hour of `inner` but not the two of `innermost`, which therefore ends through its
    // outer wait and must still report a timeout.
    Clock::pass(61min);
    EXPECT_FALSE(sleep_for(1h, innermost));
    EXPECT_TRUE(innermost.timed_out());
    EXPECT_FALSE(outer.ended());
    // Has a deadline of its own, but the stop comes first and decides the reason.
    Wait other(outer, 1h);
    outer.stop();
    EXPECT_TRUE(other.ended());
    EXPECT_FALSE(other.timed_out());
    EXPECT_TRUE(other.failure().find<Stopped>());
}

TEST(Wait, WakesAPoll) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    EXPECT_FALSE(wait_ready(ends[0], POLLIN, Wait(5ms)));
    ASSERT_EQ(write(ends[1], "x", 1), 1);
    EXPECT_TRUE(wait_ready(ends[0], POLLIN, Wait()));

    // The same while too many files are open.
    rlimit usual{};
    getrlimit(RLIMIT_NOFILE, &usual);
    // Descriptors 0 to 2 are all that may be opened now, while the pipe stays usable. The limit
    // can't be below 2, or poll would refuse its two entries. The hard limit stays, so that the
    // usual one can be restored.
    rlimit const low{.rlim_cur = 3, .rlim_max = usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &low);
    EXPECT_TRUE(wait_ready(ends[0], POLLIN, Wait()));
    // A pipe never reports POLLPRI, so only the repeated look at the wait can end this.
    EXPECT_FALSE(wait_ready(ends[0], POLLPRI, Wait(5ms)));
    setrlimit(RLIMIT_NOFILE, &usual);
    close(ends[0]);
    close(ends[1]);
}

bool is_asleep(pid_t thread) {
    // In this file the state follows the thread's name in parentheses, and S means asleep.
    return read_bytes(fmt::format("/proc/self/task/{}/stat", thread)).value_or("").contains(") S ");
}

TEST(TaskLock, ServesInOrderAndCanBeGivenUp) {
    TaskLock<LockRank::Change> lock;
    ThreadPool pool("test");
    std::mutex mutex;
    std::vector<int> order;
    auto held = lock.try_lock();
    ASSERT_TRUE(held);
    EXPECT_FALSE(lock.try_lock());
    // Gives up while the lock is held; the three tasks below must still get their turn.
    auto in_vain = in_background(pool, [&] { return lock.lock(Wait(1ms)).failure(); });
    EXPECT_TRUE(in_vain.get(Wait())->find<TimedOut>());

    Tasks tasks(pool);
    for (int i = 0; i < 3; ++i) {
        std::atomic<pid_t> asking = 0;
        // `i` is copied because the loop goes on. `asking` may be a reference, since the loop
        // waits until the task has set it.
        tasks.run([&, i](Wait const& wait) {
            asking = gettid();
            auto mine = lock.lock(wait);
            std::lock_guard guard(mutex);
            order.push_back(i);
        });
        while (!asking || !is_asleep(asking)) std::this_thread::yield();  // they ask one after the other
    }
    held.reset();
    while (std::lock_guard(mutex), order.size() < 3) std::this_thread::yield();
    EXPECT_EQ(order, (std::vector{0, 1, 2}));
    // The last task may still hold the lock for a moment after adding its number, so this waits.
    EXPECT_TRUE(lock.lock(Wait(5min)));
}

#ifdef _GLIBCXX_ASSERTIONS  // without which the order isn't checked (locks.cpp)
TEST(TaskLockDeathTest, NamesTheLocksThatBreakTheOrder) {
    TaskLock<LockRank::Change> earlier;
    TaskLock<LockRank::CoreLifecycle> later;
    auto const held = later.lock(Wait());
    // The statement runs in a child process, so the test itself lives on.
    EXPECT_DEATH((void)earlier.lock(Wait()),
                 "LockRank::Change, taken at .*wait_test.cpp:[0-9]+, while the thread holds "
                 "LockRank::CoreLifecycle, taken at .*wait_test.cpp:[0-9]+");
}
#endif

TEST(Tasks, EndsAfterATaskWithoutAThread) {
    ThreadPool pool("test");
    Tasks tasks(pool);
    pthread_attr_t usual, endless;
    pthread_getattr_default_np(&usual);
    pthread_attr_init(&endless);
    pthread_attr_setstacksize(&endless, std::size_t{1} << 60);  // no thread can have such a stack
    pthread_setattr_default_np(&endless);
    EXPECT_THROW(tasks.run([](Wait const&) {}), std::system_error);
    pthread_setattr_default_np(&usual);
    // Would hang if the task that never got a thread were still counted.
    tasks.stop();
}

TEST(ThreadPool, GrowsWhileTasksWaitAndReportsExceptions) {
    ThreadPool pool("test");
    std::atomic<int> reports = 0;
    // The callback refers to a local variable and so must be removed before the test returns.
    report_exceptions_to([&](auto&&...) { ++reports; });
    {
        // Leaving this block ends the tasks, which wakes their sleeps long before the hour is
        // over, and each then throws. The count of 50 is complete only after that.
        Tasks tasks(pool);
        std::atomic<int> waiting = 0;
        for (int i = 0; i < 50; ++i)
            tasks.run([&](Wait const& wait) {
                ++waiting;
                sleep_for(1h, wait);
                throw std::runtime_error("a bug");
            });
        while (waiting < 50) std::this_thread::yield();  // hangs unless all run at once
        auto answer = in_background(pool, [] { return thread_name(); });
        EXPECT_TRUE(answer.get(Wait(5min)).value().starts_with("test-"));
    }
    EXPECT_EQ(reports, 50);
    report_exceptions_to(nullptr);
}

}  // namespace
}  // namespace tolmo
