// The runtime configuration at the program's start.
//
//     TRY(startup_runtime.prepare_runtime_config(wait));     // then a core can be started
#pragma once

#include "core/manager/runtime_updater.h"
#include "feat/mixed_port_fallback.h"

namespace tolmo {

class StartupRuntime {
public:
    struct Needs {
        Config& config;
        RuntimeGenerator& generator;
        Validator& validator;
        RuntimeUpdater& updater;
        MixedPortFallback& port_fallback;
        PageEvents& events;
    };
    explicit StartupRuntime(Needs needs) : needs_(needs) {}

    // Leaves a configuration that the core can run with, in the store and in its file: the current profile's,
    // or else the core's base configuration alone. Changes that the page asks for meanwhile wait for this one.
    Result<> prepare_runtime_config(Wait const& wait);

    // Tells the page why the core runs without the profile, as long as that is so. To be called for each page that
    // has loaded: after a silent start, the first one may come much later.
    void tell_of_fallback();
    // Once it is known better.
    void set_fallback_reason(std::string reason);

private:
    struct Notice {
        NoticeStatus status;
        std::string message;
    };
    struct Fallback {
        Notice notice;
        std::shared_ptr<IRuntime const> runtime;
    };
    Result<> commit_runtime_config(Wait const& wait);
    // Returns a notice if the profile's configuration can't be used.
    std::optional<Notice> generate_and_validate_runtime_config(Wait const& wait);
    Result<> write_runtime_config();

    Needs const needs_;
    std::mutex mutex_;
    std::optional<Fallback> fallback_;
};

}  // namespace tolmo
