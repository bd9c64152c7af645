// The configuration for a core that is about to start: the current profile's, or one without it if it can't be used.
//
//     TRY(usable_runtime.prepare(change, wait));
//     TRY(core_manager.start_core(wait, "the program starts"));
#pragma once

#include "core/manager/runtime_updater.h"
#include "core/notify/page_events.h"

namespace tolmo {

class UsableRuntime {
public:
    struct Needs {
        Config& config;
        RunState& run_state;
        RuntimeGenerator& generator;
        RuntimeUpdater& updater;
        PageEvents& events;
    };
    explicit UsableRuntime(Needs needs) : needs_(needs) {}

    // Leaves it in the store, committed, and in its file. A failure is why there is no core, unless one runs.
    Result<> prepare(Change& change, Wait const& wait);

    // Tells the page why the core runs without the profile, as long as that is so. To be called for each page that
    // has loaded: after a silent start, the first one may come much later.
    void tell_of_fallback();
    // Whether that is only since the core still checks it.
    bool awaits_check_of_profile() const;
    // After that check has refused the configuration. The settings may have changed since, and the rest of the profile may
    // be usable.
    Result<> follow_late_refusal(Change& change, std::string_view refused, ProfileProblem const& problem,
                                 Wait const& wait);

private:
    struct Notice {
        NoticeStatus status;
        std::string message;
        ProfileProblem problem;
    };
    void set_fallback_problem(Change& change, ProfileProblem problem);
    Result<> prepare_or_fail(Change& change, Wait const& wait);
    // Why the profile can't be used, if it can't.
    std::optional<Notice> try_profile(Change const& change, Wait const& wait);

    Needs const needs_;
    std::mutex mutex_;
    std::optional<Notice> fallback_;
};

}  // namespace tolmo
