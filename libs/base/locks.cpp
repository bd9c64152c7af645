/*
 * Implements the queue behind TaskLock. mutex_ is held only briefly to guard held_ and waiters_,
 * while held_ stands for the lock itself. release passes the lock on without clearing held_, so no
 * newcomer gets in before the first in the queue. With _GLIBCXX_ASSERTIONS a list per thread
 * records its locks for the check of their order.
 */
#include "base/locks.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <vector>

namespace tolmo {

namespace {

// Breaking the order deadlocks only with bad luck, so it is looked for at every lock.
#ifdef _GLIBCXX_ASSERTIONS
thread_local std::vector<LockRequest> held_by_this_thread;

std::string describe(LockRequest const& lock) {
    // The compiler's description contains "LockRank::Change" followed by "]" or ";", where the
    // name is cut off.
    auto const name = lock.function.substr(lock.function.find("LockRank::"));
    return fmt::format("{}, taken at {}:{}", name.substr(0, name.find_first_of("];")), lock.place.file_name(),
                       lock.place.line());
}

void expect_in_order(LockRequest const& next) {
    for (auto const& held : held_by_this_thread) {
        // An equal rank counts as out of order too, so taking a lock twice aborts instead of
        // waiting for itself.
        if (held.rank < next.rank) continue;
        fmt::print(stderr, "lock out of order: {}, while the thread holds {}\n", describe(next),
                   describe(held));
        std::abort();
    }
}
void remember(LockRequest const& lock) { held_by_this_thread.push_back(lock); }
void forget(LockRank rank) {
    auto const place = std::ranges::find(held_by_this_thread, rank, &LockRequest::rank);
    if (place == held_by_this_thread.end()) {
        fmt::print(stderr, "lock {} of lock_rank.h is released by another thread\n", static_cast<int>(rank));
        std::abort();
    }
    held_by_this_thread.erase(place);
}
#else
void expect_in_order(auto const&) {}
void remember(auto const&) {}
void forget(LockRank) {}
#endif

}  // namespace

bool TaskLockBase::try_take(LockRequest const& request) {
    std::lock_guard guard(mutex_);
    if (held_) return false;
    remember(request);  // a lock that is only tried breaks no order
    return held_ = true;
}

Result<> TaskLockBase::take(LockRequest const& request, Wait const& wait) {
    expect_in_order(request);
    std::unique_lock lock(mutex_);
    if (held_) {
        // Lives on this stack while the queue points to it. A wait that ends early must take it
        // out before returning, or release would write to a dead object; a served one was already
        // removed by release.
        Waiter self;
        auto place = waiters_.insert(waiters_.end(), &self);
        if (!wait_until(served_, lock, wait, [&] { return self.served; })) {
            waiters_.erase(place);
            return wait.failure();
        }
    }
    held_ = true;
    remember(request);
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
    // All waiters share one condition and look at their own flag, so waking just one could wake
    // the wrong one.
    served_.notify_all();
}

}  // namespace tolmo
