/*
 * A trigger only sets a flag, and one loop thread turns it into a run of the body, so triggers
 * that come before a run merge into one.
 */
#include "brask-tolmo-task/triggered_task.h"

namespace tolmo {

TriggeredTask::TriggeredTask(std::string name, Body body, std::function<void()> after_exception,
                             std::source_location started_at)
    : body_(std::move(body)),
      after_exception_(std::move(after_exception)),
      loop_(
          std::in_place, std::move(name), [this, started_at](Wait const& wait) { run(wait, started_at); },
          started_at) {}

void TriggeredTask::trigger() {
    std::lock_guard guard(mutex_);
    pending_ = true;
    triggered_.notify_one();
}

void TriggeredTask::run(Wait const& wait, std::source_location started_at) {
    std::unique_lock lock(mutex_);
    while (wait_until(triggered_, lock, wait, [&] { return pending_; }) && !wait.ended()) {
        // Cleared before the body runs: a trigger during the run sets it again. Clearing it
        // afterwards would lose that one.
        pending_ = false;
        lock.unlock();
        if (!run_contained([&] { body_(wait); }, started_at)) after_exception_();
        lock.lock();
    }
}

}  // namespace tolmo
