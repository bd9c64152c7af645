// The cores that serve on the tests' own machine; one that only checks a file or tells its version doesn't count.
#pragma once

#include <algorithm>
#include <csignal>
#include <fstream>
#include <set>
#include <thread>

#include "brask-tolmo-service-ipc/execution.h"
#include "platform/processes.h"

namespace tolmo {

// Returns once the process has stopped. SIGSTOP alone takes effect later, and until then it still answers.
inline void freeze(pid_t process) {
    kill(process, SIGSTOP);
    std::string skipped, state;
    while (std::ifstream("/proc/" + std::to_string(process) + "/stat") >> skipped >> skipped >> state &&
           state != "T")
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

// 0 if the process is gone. Its name must have no spaces.
inline pid_t parent_of(pid_t process) {
    std::string skipped;
    pid_t parent = 0;
    std::ifstream("/proc/" + std::to_string(process) + "/stat") >> skipped >> skipped >> skipped >> parent;
    return parent;
}

inline std::vector<RunningProcess> running_cores() {
    auto cores = running_processes().take();
    std::erase_if(cores, [](auto const& process) {
        return !process.name.starts_with("tolmo-mihomo") || process.arguments.empty() ||
               process.arguments.front() != "-d";
    });
    // At a core's end the leak sanitizer makes a child that looks like it.
    std::set<pid_t> pids;
    for (auto const& core : cores) pids.insert(core.pid);
    std::erase_if(cores, [&](auto const& core) { return pids.contains(parent_of(core.pid)); });
    return cores;
}

// Sorted.
inline std::vector<pid_t> running_core_pids() {
    std::vector<pid_t> pids;
    for (auto const& core : running_cores()) pids.push_back(core.pid);
    std::ranges::sort(pids);
    return pids;
}

inline bool several_cores_run() {
    // A scan takes a while, so one alone may see a core and its successor.
    auto const cores = running_core_pids();
    return cores.size() > 1 && cores == running_core_pids();
}

// Whether its owner holds the lock that keeps every other program from starting a second core.
inline bool core_execution_is_locked() {
    auto const lock = acquire_core_execution_lock();
    return !lock && lock.failure().find<CoreExecutionBusy>();
}

}  // namespace tolmo
