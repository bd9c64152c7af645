// The core as our own child. It never outlives the program.
//
//     TRY(sidecar.start_core_by_sidecar(held, wait));     // returns once the core answers
//     TRY(sidecar.stop_core_by_sidecar(held, wait));
//
// A task follows each child: it keeps its output, holds the machine's core execution lock until the child has
// ended, and takes the system proxy back if the core ends by itself.
#pragma once

#include "base/threads.h"
#include "core/manager/early_core.h"
#include "core/runstate/run_state.h"
#include "platform/child.h"

namespace tolmo {

class Config;
class CoreExecutionLock;
class CoreLogBuffer;
class LoggingState;
class ProxyControl;
class RuntimeGenerator;
class ServiceClient;
namespace corelink {
class Mihomo;
}

// The core goes on, but has answered no question since its start.
struct CoreUnanswering {
    static std::string message() { return "Mihomo API did not become ready"; }
};

class Sidecar {
public:
    struct Needs {
        RunState& run_state;
        Config& config;
        RuntimeGenerator& generator;
        corelink::Mihomo& core;
        ServiceClient& service;
        ProxyControl& proxy;
        LoggingState& logs;
        CoreLogBuffer& output;  // the latest of what it prints
        ThreadPool& pool;
    };
    // The early core becomes the first one, if its file still holds the latest runtime configuration by then.
    Sidecar(Needs needs, std::optional<LaunchedCore> early)
        : needs_(needs), early_core_(early ? early->child->pid() : 0), early_(std::move(early)) {}

    // Its process; 0 without one. It may have its ports already.
    pid_t early_core() const { return early_core_; }
    void end_early_core(LifecycleLock::Held const& held);

    // For the program's start, before any port is chosen. A core that a panel has had restart itself isn't killed together
    // with the program any more. It still uses our data folder, as no other program does.
    void end_leftover_core(Wait const& wait);

    // Starts the selected core with the latest runtime configuration. Refuses while any other core runs on this
    // machine. After a failure, or when `wait` ends, no child is left.
    Result<> start_core_by_sidecar(LifecycleLock::Held const& held, Wait const& wait);
    // SIGTERM, and SIGKILL a second later. Marks the core as not running whatever the result.
    Result<> stop_core_by_sidecar(LifecycleLock::Held const& held, Wait const& wait);
    // Whether the next start would run another file, such as one that was put there by hand.
    bool core_file_has_changed(Wait const& wait);

private:
    struct Process;

    Result<> start_once(LifecycleLock::Held const& held, Wait const& wait);
    Result<CoreExecutionLock> claim_core_execution(Wait const& wait);
    Result<LaunchedCore> launch(LifecycleLock::Held const& held, Wait const& wait);
    Result<> wait_core_ready(Process const& process, Wait const& wait);
    Result<> wait_sidecar_exit(Wait const& wait);
    void monitor_sidecar_output(Process& process, CoreExecutionLock lock, Wait const& wait);
    void cleanup_terminated_sidecar(Process const& process, Wait const& wait);

    Needs const needs_;
    std::atomic<pid_t> early_core_;
    std::optional<LaunchedCore> early_;  // under the lifecycle lock
    std::shared_ptr<Process> process_;   // the newest, until its end was seen; under the lifecycle lock
    std::atomic<bool> has_lost_cache_ = false;  // at which the last core may have ended
    Tasks monitors_{needs_.pool};
};

// Puts a text for the user over the failure that says that another core's process is running.
Failure classify_core_already_running(Failure const& failure);

}  // namespace tolmo
