// A slot that passes requests to one worker thread, when only the latest request counts.
//
//     requests_.set(request);                         // replaces whatever was there
//     requests_.set(std::nullopt);                    // nothing is wanted any more
//     …
//     while (auto taken = requests_.take(wait))       // on the worker's thread
//         carry_out(taken->value, *taken->current);   // which ends with the next set()
#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "base/wait.h"

namespace tolmo {

template <class T>
class LatestValue {
public:
    struct Taken {
        T value;
        std::shared_ptr<Wait const> current;
    };

    // Never waits. What it replaces is destroyed at once, unless it was taken.
    void set(std::optional<T> value) {
        std::shared_ptr<Wait const> outdated;
        {
            std::lock_guard guard(mutex_);
            value_.swap(value);
            outdated = std::exchange(current_, nullptr);
            changed_.notify_one();
        }
        if (outdated) outdated->stop();
    }

    // Waits for a value; nothing once `wait` has ended.
    std::optional<Taken> take(Wait const& wait) {
        std::unique_lock lock(mutex_);
        if (!wait_until(changed_, lock, wait, [&] { return value_.has_value(); }) || wait.ended())
            return std::nullopt;
        current_ = std::make_shared<Wait const>(wait);
        return Taken{*std::exchange(value_, std::nullopt), current_};
    }

private:
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::optional<T> value_;
    std::shared_ptr<Wait const> current_;  // of the value that was taken last, unless it is outdated
};

}  // namespace tolmo
