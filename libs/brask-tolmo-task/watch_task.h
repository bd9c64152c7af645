// Background work for a value that comes and goes:
//
//     WatchTask<std::uint64_t> monitor_{
//         "service-monitor", [this](std::uint64_t session, Wait const& current) { monitor(session, current);
//         },
//         [](std::uint64_t session) { log_error(LogCategory::Service, "owner monitor panicked …"); }};
//     …
//     monitor_.set(session);       // monitors this session
//     monitor_.set(std::nullopt);  // no longer
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "base/threads.h"

namespace tolmo {

// Runs its body each time a value is set, one run after the other. What is set during a run ends
// the Wait of that run; only the latest value gets a run of its own.
template <class T>
class WatchTask {
public:
    using Body = std::function<void(T const& value, Wait const& current)>;
    using AfterException = std::function<void(T const& value)>;

    WatchTask(std::string name, Body body, AfterException after_exception,
              std::source_location started_at = std::source_location::current())
        : body_(std::move(body)),
          after_exception_(std::move(after_exception)),
          loop_(
              std::move(name), [this, started_at](Wait const& wait) { run(wait, started_at); }, started_at) {}

    // Never waits for a run.
    void set(std::optional<T> value) {
        std::shared_ptr<Wait> outdated;
        {
            std::lock_guard guard(mutex_);
            value_ = std::move(value);
            outdated = std::exchange(current_, nullptr);
            changed_.notify_one();
        }
        if (outdated) outdated->stop();
    }

private:
    void run(Wait const& wait, std::source_location started_at) {
        std::unique_lock lock(mutex_);
        while (wait_until(changed_, lock, wait, [&] { return value_.has_value(); }) && !wait.ended()) {
            auto value = *std::exchange(value_, std::nullopt);
            auto current = current_ = std::make_shared<Wait>(wait);
            lock.unlock();
            if (!run_contained([&] { body_(value, *current); }, started_at)) after_exception_(value);
            lock.lock();
        }
    }

    Body const body_;
    AfterException const after_exception_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::optional<T> value_;
    std::shared_ptr<Wait> current_;  // of the run that has the latest value
    LoopThread loop_;
};

}  // namespace tolmo
