// For tests of what happens on other threads: they write it down, and the test awaits it.
//
//     Journal<int> runs;
//     …
//     EXPECT_EQ(runs.first(2), (std::vector{1, 2}));
#pragma once

#include <condition_variable>
#include <mutex>
#include <vector>

namespace tolmo {

template <class Entry>
class Journal {
public:
    void add(Entry entry) {
        std::lock_guard guard(mutex_);
        entries_.push_back(std::move(entry));
        added_.notify_all();
    }
    // All entries so far, once there are so many; what there is after two minutes.
    std::vector<Entry> first(std::size_t count) {
        std::unique_lock lock(mutex_);
        added_.wait_for(lock, std::chrono::minutes(2), [&] { return entries_.size() >= count; });
        return entries_;
    }

private:
    std::mutex mutex_;
    std::condition_variable added_;
    std::vector<Entry> entries_;
};

}  // namespace tolmo
