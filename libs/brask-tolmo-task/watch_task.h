// Background work for a value that comes and goes:
//
//     WatchTask<std::uint64_t> monitor_{
//         "service-monitor", [this](std::uint64_t session, Wait const& current) { watch(session, current); },
//         [](std::uint64_t session) { log_error(LogCategory::Service, "owner monitor panicked …"); }};
//     …
//     monitor_.set(session);       // monitors this session
//     monitor_.set(std::nullopt);  // no longer
#pragma once

#include <functional>

#include "base/threads.h"
#include "brask-tolmo-task/latest_value.h"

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
    void set(std::optional<T> value) { value_.set(std::move(value)); }

private:
    void run(Wait const& wait, std::source_location started_at) {
        while (auto taken = value_.take(wait))
            if (!run_contained([&] { body_(taken->value, *taken->current); }, started_at))
                after_exception_(taken->value);
    }

    Body const body_;
    AfterException const after_exception_;
    LatestValue<T> value_;
    LoopThread loop_;
};

}  // namespace tolmo
