// The core's checks of configurations that take too long for the start or the change that needed them.
//
//     late_checks.finish(yaml);
//
// If the core runs without the current profile's text meanwhile, it goes over to it once the check has passed. What else was
// refused for now, such as a switch to another profile, the user tries again.
#pragma once

#include <atomic>
#include <memory>

#include "base/threads.h"

namespace tolmo {

class Changes;
class Config;
class PageEvents;
class UsableRuntime;
class Validator;

class LateChecks {
public:
    struct Needs {
        Config& config;
        Validator& validator;
        UsableRuntime& usable_runtime;
        Changes& changes;
        PageEvents& events;
        ThreadPool& pool;
        std::atomic<bool> const& has_started;  // whether the start-up sequence is over
    };
    explicit LateChecks(Needs needs) : needs_(needs), tasks_(needs.pool) {}

    // Never waits.
    void finish(std::shared_ptr<std::string const> yaml);

private:
    void finish_late_check(std::string const& yaml, std::string const& profile, Wait const& wait);

    Needs const needs_;
    Tasks tasks_;
};

}  // namespace tolmo
