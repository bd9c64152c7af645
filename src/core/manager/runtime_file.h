// Brings "brask-tolmo.yaml" and the companion service's copy up to date after a change. The core takes single settings
// without this file, but its next start reads it.
//
//     runtime_file.update_soon();
#pragma once

#include "brask-tolmo-task/triggered_task.h"

namespace tolmo {

class Config;
class CoreManager;
class RunState;
class RuntimeGenerator;

class RuntimeFile {
public:
    struct Needs {
        Config& config;
        RunState const& run_state;
        RuntimeGenerator& generator;
        CoreManager& manager;
        std::atomic<bool> const& exiting;
    };
    explicit RuntimeFile(Needs needs);

    // Never waits.
    void update_soon() { task_.trigger(); }

private:
    void update(Wait const& wait) const;

    Needs const needs_;
    TriggeredTask task_;
};

}  // namespace tolmo
