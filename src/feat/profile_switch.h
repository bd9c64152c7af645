// Making another profile the current one.
//
//     auto const outcome = TRY(profile_switch.patch_profiles_config(wait, {.current = uid}));
#pragma once

#include "core/manager/runtime_updater.h"
#include "core/notify/page_events.h"
#include "core/selection/selected_nodes_activator.h"
#include "corelink/mihomo.h"

namespace tolmo {

struct ProfileSelection {
    std::optional<Text> current;

    static constexpr Rules rules{.all_defaulted = true};
    static constexpr auto fields = std::array{field<&ProfileSelection::current>()};
};

class ProfileSwitch {
public:
    struct Needs {
        Config& config;
        RuntimeUpdater& updater;
        SelectedNodesActivator& activator;
        PageEvents& events;
        corelink::Mihomo const& core;
    };
    explicit ProfileSwitch(Needs needs) : needs_(needs) {}

    // Makes the core run with the profile, and stores the choice once it does. If it can't, all stays as it
    // was, the page is told why, and the outcome says so too. Refuses while another switch is under way.
    Result<ValidationOutcome> patch_profiles_config(Wait const& wait, ProfileSelection const& selection);

private:
    Result<ValidationOutcome> switch_to(std::optional<Text> const& target, Wait const& wait);
    Result<> commit_switch(ConfigUpdateGuard guard, std::optional<Text> const& target, Wait const& wait);
    void report_switch_failure(Result<ValidationOutcome> const& outcome, Wait const& wait);
    void restore_previous_profile(Wait const& wait);

    Needs const needs_;
    TaskLock<struct ProfileSwitching> switching_;
};

}  // namespace tolmo
