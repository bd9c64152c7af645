// The core's checks of configurations that take too long for the start or the change that needed them.
//
//     late_checks.finish(yaml);
//
// If the core runs without the current profile's text meanwhile, it goes over to it once the check has passed. What else was
// refused for now, such as a switch to another profile, the user tries again.
//
// Over some patterns by which groups choose their nodes, only the running core hangs, and carries no traffic. Such groups are
// refused once it runs with them:
//
//     late_checks.look_at_groups();              // when the core hasn't told of them in time
#pragma once

#include <atomic>
#include <memory>

#include "base/threads.h"
#include "brask-tolmo-task/triggered_task.h"

namespace tolmo {

class Changes;
class Config;
class Mapping;
class PageEvents;
class RuntimeUpdater;
class UsableRuntime;
class Validator;
namespace corelink {
class Mihomo;
}

class LateChecks {
public:
    struct Needs {
        Config& config;
        Validator& validator;
        corelink::Mihomo const& core;
        RuntimeUpdater& updater;
        UsableRuntime& usable_runtime;
        Changes& changes;
        PageEvents& events;
        ThreadPool& pool;
        std::atomic<bool> const& has_started;  // whether the start-up sequence is over
    };
    explicit LateChecks(Needs needs);

    // These never wait.
    void finish(std::shared_ptr<std::string const> yaml);
    void look_at_groups() { groups_.trigger(); }

private:
    void finish_late_check(std::string const& yaml, std::string const& profile, Wait const& wait);
    bool core_hangs_over_a_group(Mapping const& runtime, Wait const& wait) const;
    void refuse_hanging_groups(Wait const& wait);

    Needs const needs_;
    Tasks tasks_;
    TriggeredTask groups_;
};

}  // namespace tolmo
