// Runs the core as our own child, from the program's start to its end.
#pragma once

#include "base/locks.h"
#include "base/threads.h"
#include "brask-tolmo-logging/core_log_buffer.h"
#include "brask-tolmo-logging/logging_state.h"
#include "core/runstate/run_state.h"
#include "corelink/mihomo.h"
#include "enhance/runtime_generator.h"
#include "platform/child.h"

namespace tolmo {

class Sidecar {
public:
    struct Needs {
        RunState& run_state;
        Config& config;
        RuntimeGenerator& generator;
        corelink::Mihomo const& core;
        LoggingState& logs;
        CoreLogBuffer& output;  // the latest of what it prints
        ThreadPool& pool;
    };
    explicit Sidecar(Needs needs) : needs_(needs) {}

    // Starts the chosen build of the core with the store's runtime configuration, and waits until it answers.
    Result<> start_core_by_sidecar(LifecycleLock::Held const& held, Wait const& wait);
    Result<> stop_core_by_sidecar(LifecycleLock::Held const& held, Wait const& wait);

private:
    Result<std::shared_ptr<Child>> launch(std::filesystem::path const& runtime_file);
    void follow(Child& core, Readiness token, Wait const& wait);
    Result<> wait_core_ready(Child const& core, Wait const& wait);

    Needs const needs_;
    // Under the lifecycle lock.
    std::shared_ptr<Child> core_;
    Tasks followers_{needs_.pool};
};

}  // namespace tolmo
