// A core needs a second to read a large profile, and the program nearly as long for its window and for building the
// configuration from that profile. If nothing has changed since the last run, the core's file already holds what the
// build will give. Then the core is launched with it first of all, and reads it beside the rest of the start.
//
//     auto early = launch_early_core();                    // in run_program
//     …                                                    // Sidecar takes it over, if the build has left the file alone
//     remember_run(config, mode);                          // after each change
//
// Until Sidecar has taken it over, the program doesn't count it as running.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "base/files.h"
#include "brask-tolmo-service-ipc/execution.h"
#include "core/runstate/run_state.h"

namespace tolmo {

class Child;
class Config;

struct LaunchedCore {
    std::string build;
    FileStamp config;  // of its file before the launch
    CoreExecutionLock lock;
    std::shared_ptr<Child> child;  // ends before the lock is released
};

Result<LaunchedCore> launch_core(std::string_view build, std::filesystem::path const& file,
                                 CoreExecutionLock lock);

// None if anything has changed, if another program has its mixed port, or if a core runs.
std::optional<LaunchedCore> launch_early_core();

// For the next run. To be called within a change, once nothing is left to be written.
void remember_run(Config const& config, RunningMode mode);

}  // namespace tolmo
