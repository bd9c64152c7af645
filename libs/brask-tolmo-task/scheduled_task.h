// Background work at the moments that a policy decides, from requests and from how earlier runs
// went. The policy is a plain object that only the task's own thread touches:
//
//     struct BackupPolicy {
//         struct Requests { … };          // what is asked for between two looks at it
//         using Argument = BackupReason;  // of a run
//         using Outcome = Result<>;
//
//         void absorb(Requests requests, Instant now);
//         ScheduleStep<Argument> next_step(Instant now);
//         // Without an outcome an exception ended the run.
//         void after_run(Argument const& argument, std::optional<Outcome> outcome, Instant now);
//     };
//     ScheduledTask<BackupPolicy> backups_{"auto-backup", {}, [this](BackupReason reason, Wait const& wait) {
//                                              return back_up(reason, wait);
//                                          }};
//     …
//     backups_.request([&](BackupPolicy::Requests& requests) { …; return changed; });
#pragma once

#include <functional>
#include <mutex>
#include <optional>

#include "base/threads.h"

namespace tolmo {

// What to do next: run now, or look again at some moment, or with the next request.
template <class Argument>
struct ScheduleStep {
    std::optional<Argument> run_now{};
    Instant look_again = Instant::max();
};

template <class Policy>
class ScheduledTask {
public:
    using Requests = typename Policy::Requests;
    using Argument = typename Policy::Argument;
    using Outcome = typename Policy::Outcome;
    using Body = std::function<Outcome(Argument const&, Wait const&)>;

    ScheduledTask(std::string name, Policy policy, Body body,
                  std::source_location started_at = std::source_location::current())
        : policy_(std::move(policy)),
          body_(std::move(body)),
          loop_(
              std::move(name), [this, started_at](Wait const& wait) { run(wait, started_at); }, started_at) {}

    // `merge` adds a request to those that wait, and returns whether that made a difference. It runs
    // under a short lock; a run that is going on isn't disturbed.
    void request(std::invocable<Requests&> auto merge) {
        std::lock_guard guard(mutex_);
        if (!merge(requests_)) return;
        changed_ = true;
        requested_.notify_one();
    }

private:
    void run(Wait const& wait, std::source_location started_at) {
        while (!wait.ended()) {
            std::unique_lock lock(mutex_);
            auto requests = std::exchange(requests_, {});
            changed_ = false;
            lock.unlock();

            policy_.absorb(std::move(requests), Clock::now());
            auto step = policy_.next_step(Clock::now());
            if (step.run_now) {
                std::optional<Outcome> outcome;
                run_contained([&] { outcome = body_(*step.run_now, wait); }, started_at);
                policy_.after_run(*step.run_now, std::move(outcome), Clock::now());
            } else {
                lock.lock();
                wait_until(requested_, lock, Wait(wait, step.look_again), [&] { return changed_; });
            }
        }
    }

    Policy policy_;
    Body const body_;
    std::mutex mutex_;
    std::condition_variable_any requested_;
    Requests requests_{};
    bool changed_ = false;
    LoopThread loop_;
};

}  // namespace tolmo
