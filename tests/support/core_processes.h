// The cores that serve on the tests' own machine; one that only checks a file or tells its version doesn't count.
#pragma once

#include <algorithm>

#include "platform/processes.h"

namespace tolmo {

inline std::vector<RunningProcess> running_cores() {
    auto cores = running_processes().take();
    std::erase_if(cores, [](auto const& process) {
        return !process.name.starts_with("tolmo-mihomo") || process.arguments.empty() ||
               process.arguments.front() != "-d";
    });
    return cores;
}

// Sorted.
inline std::vector<pid_t> running_core_pids() {
    std::vector<pid_t> pids;
    for (auto const& core : running_cores()) pids.push_back(core.pid);
    std::ranges::sort(pids);
    return pids;
}

}  // namespace tolmo
