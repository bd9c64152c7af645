// Making another profile the current one.
//
//     auto const outcome = TRY(profile_switch.patch_profiles_config(wait, {.current = uid}));
#pragma once

#include "core/manager/changes.h"
#include "core/notify/page_events.h"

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
        Changes& changes;
        RuntimeUpdater& updater;
        PageEvents& events;
    };
    explicit ProfileSwitch(Needs needs) : needs_(needs) {}

    // Makes the core run with the profile, and stores the choice once it does. If it can't, all stays as it
    // was, the page is told why, and the outcome says so too. Refused while another update is under way.
    Result<ValidationOutcome> patch_profiles_config(Wait const& wait, ProfileSelection const& selection);
    // Switches for a choice in the tray, and so waits for an update under way.
    Result<ValidationOutcome> switch_profile(Wait const& wait, std::string_view uid);

private:
    Result<ValidationOutcome> switch_within(Change change, std::optional<Text> const& target,
                                            Wait const& wait);
    Result<> commit_switch(Change& change, std::optional<Text> const& target, Wait const& wait);
    void report_switch_failure(Result<ValidationOutcome> const& outcome, std::optional<Text> const& target);

    Needs const needs_;
};

}  // namespace tolmo
