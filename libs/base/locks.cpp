#include "base/locks.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <vector>

namespace tolmo {

namespace {

// Breaking the order deadlocks only with bad luck, so it is looked for at every lock.
#ifdef _GLIBCXX_ASSERTIONS
thread_local std::vector<LockRank> held_by_this_thread;

[[noreturn]] void end_program(char const* problem, LockRank rank) {
    std::fprintf(stderr, "lock %d of lock_rank.h is %s\n", static_cast<int>(rank), problem);
    std::abort();
}
void expect_in_order(LockRank rank) {
    if (std::ranges::any_of(held_by_this_thread, [&](LockRank held) { return held >= rank; }))
        end_program("taken while this thread holds a later one", rank);
}
void remember(LockRank rank) { held_by_this_thread.push_back(rank); }
void forget(LockRank rank) {
    auto const place = std::ranges::find(held_by_this_thread, rank);
    if (place == held_by_this_thread.end()) end_program("released by another thread", rank);
    held_by_this_thread.erase(place);
}
#else
void expect_in_order(LockRank) {}
void remember(LockRank) {}
void forget(LockRank) {}
#endif

}  // namespace

bool TaskLockBase::try_take(LockRank rank) {
    std::lock_guard guard(mutex_);
    if (held_) return false;
    remember(rank);  // a lock that is only tried breaks no order
    return held_ = true;
}

Result<> TaskLockBase::take(LockRank rank, Wait const& wait) {
    expect_in_order(rank);
    std::unique_lock lock(mutex_);
    if (held_) {
        Waiter self;
        auto place = waiters_.insert(waiters_.end(), &self);
        if (!wait_until(served_, lock, wait, [&] { return self.served; })) {
            waiters_.erase(place);
            return wait.failure();
        }
    }
    held_ = true;
    remember(rank);
    return {};
}

void TaskLockBase::release(LockRank rank) {
    forget(rank);
    std::lock_guard guard(mutex_);
    if (waiters_.empty()) {
        held_ = false;
        return;
    }
    // The lock stays taken and passes to the longest waiting.
    waiters_.front()->served = true;
    waiters_.pop_front();
    served_.notify_all();
}

}  // namespace tolmo
