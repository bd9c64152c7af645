// Calls that wait for another program, some of them at a time.
//
//     for_each_in_parallel(pool, ids, [&](Text const& id) { close(id, wait); });
#pragma once

#include <algorithm>
#include <atomic>
#include <vector>

#include "base/threads.h"

namespace tolmo {

// Returns once all calls have returned.
template <class T, std::invocable<T&> Work>
void for_each_in_parallel(ThreadPool& pool, std::vector<T>& items, Work const& work) {
    constexpr std::size_t max_parallel = 16;
    std::atomic<std::size_t> next = 0;
    std::vector<Pending<bool>> workers;
    for (auto count = std::min(max_parallel, items.size()); count > 0; --count)
        workers.push_back(in_background(pool, [&] {
            return run_contained([&] {
                for (auto i = next++; i < items.size(); i = next++) work(items[i]);
            });
        }));
    for (auto& worker : workers) worker.get(Wait());
}

}  // namespace tolmo
