#include "base/locks.h"

namespace tolmo {

bool TaskLockBase::try_take() {
    std::lock_guard guard(mutex_);
    if (held_) return false;
    return held_ = true;
}

Result<> TaskLockBase::take(Wait const& wait) {
    std::unique_lock lock(mutex_);
    if (!held_) {
        held_ = true;
        return {};
    }
    Waiter self;
    auto place = waiters_.insert(waiters_.end(), &self);
    if (wait_until(served_, lock, wait, [&] { return self.served; })) return {};
    waiters_.erase(place);
    return wait.failure();
}

void TaskLockBase::release() {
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
