/*
 * Any thread can queue a start or a cancel under the mutex. One loop thread takes them out in
 * order and is the only one to touch the running countdown. Between commands it waits until the
 * deadline, or without a limit when nothing is counting.
 */
#include "brask-tolmo-task/countdown.h"

namespace tolmo {

Countdown::Countdown(std::string name, CountdownRules rules, std::source_location started_at)
    : rules_(std::move(rules)),
      loop_(std::move(name), [this, started_at](Wait const& wait) { run(wait, started_at); }, started_at) {}

void Countdown::command(std::optional<std::uint64_t> start) {
    std::lock_guard guard(mutex_);
    commands_.push_back(start);
    commanded_.notify_one();
}

void Countdown::run(Wait const& wait, std::source_location started_at) {
    while (!wait.ended()) {
        std::unique_lock lock(mutex_);
        Wait left(wait, counting_ ? counting_->deadline : Instant::max());
        // A command that comes together with the end of the countdown wins.
        if (wait_until(commanded_, lock, left, [&] { return !commands_.empty(); })) {
            auto start = commands_.front();
            commands_.pop_front();
            // The rules are called without the lock, so they may queue commands themselves.
            lock.unlock();
            run_contained([&] { obey(start); }, started_at);
        } else if (left.timed_out()) {
            lock.unlock();
            auto token = counting_->token;
            counting_.reset();
            run_contained([&] { rules_.expired(token, wait); }, started_at);
        }
    }
}

void Countdown::obey(std::optional<std::uint64_t> start) {
    if (!start) {
        counting_.reset();
    } else if (!counting_ && rules_.accept(*start)) {
        // Taken before length() is called, so the time that call needs counts towards the
        // countdown.
        auto begin = Clock::now();
        counting_ = {*start, later(begin, rules_.length(*start))};
    }
}

}  // namespace tolmo
