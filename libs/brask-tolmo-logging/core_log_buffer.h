// The core's latest output lines, for the page that shows them.
#pragma once

#include <deque>
#include <mutex>
#include <string>
#include <vector>

namespace tolmo {

class CoreLogBuffer {
public:
    void push(std::string line) {
        std::lock_guard guard(mutex_);
        if (lines_.size() == most_lines) lines_.pop_front();
        lines_.push_back(std::move(line));
    }
    void clear() {
        std::lock_guard guard(mutex_);
        lines_.clear();
    }
    // The oldest first.
    std::vector<std::string> snapshot() const {
        std::lock_guard guard(mutex_);
        return {lines_.begin(), lines_.end()};
    }

private:
    static constexpr std::size_t most_lines = 100;

    mutable std::mutex mutex_;
    std::deque<std::string> lines_;
};

}  // namespace tolmo
