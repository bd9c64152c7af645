// The processes that run on this machine, those of other users included, but not those in a container with a
// network of its own: they can't take our ports, and must be left alone.
//
//     for (auto const& process : TRY(running_processes()))
//         if (process.name == "tolmo-mihomo") …
#pragma once

#include <optional>
#include <string>
#include <vector>

#include <sys/types.h>

#include "base/failure.h"

namespace tolmo {

struct RunningProcess {
    pid_t pid;
    std::string name;                    // the executable's file name
    std::vector<std::string> arguments;  // without the program's own name
};

// Leaves out kernel threads and processes that have ended but aren't reaped yet.
Result<std::vector<RunningProcess>> running_processes();

// Nothing if it has ended.
std::optional<uid_t> user_of_process(pid_t pid);

// A process that has replaced its program keeps the old one's children, such as the page's processes. This
// reaps them as they end. Call it before any child is started; it doesn't wait.
void reap_inherited_children();

}  // namespace tolmo
