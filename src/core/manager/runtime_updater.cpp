#include "core/manager/runtime_updater.h"

#include "brask-tolmo-faults/fault.h"
#include "config/profile_list.h"
#include "core/manager/core_manager.h"
#include "core/manager/refused_documents.h"
#include "core/runstate/run_state.h"
#include "core/selection/selected_nodes.h"
#include "tracing-marlow/span.h"

namespace tolmo {

ProfileProblem why_unused(ValidationOutcome const& outcome) {
    auto const* refusal = std::get_if<validation::Invalid>(&outcome);
    bool const is_late = refusal && refusal->kind == ValidationErrorKind::Timeout;
    return {outcome.text(), is_late ? ProfileProblemKind::BeingChecked : ProfileProblemKind::Refused,
            outcome.fault()};
}

Result<ValidationOutcome> RuntimeUpdater::update_core(Change const& change, Wait const& wait) {
    Span span("update_core");
    CurrentText const text(*needs_.config.profiles.latest());
    if (auto built = needs_.generator.generate_runtime_config(wait); !built)
        return ValidationOutcome::invalid(built.failure().message(), fault_of(built.failure()));
    auto outcome = TRY(apply_runtime_draft(change, wait));
    if (outcome.is_valid()) text.keep_as_accepted();
    return outcome;
}

Result<ValidationOutcome> RuntimeUpdater::update_core_to_usable_text(Change const& change, Wait const& wait) {
    auto outcome = TRY(update_core(change, wait));
    // The document may have been edited by hand, or have suited another profile.
    if (std::holds_alternative<validation::Invalid>(outcome) &&
        why_unused(outcome).kind == ProfileProblemKind::Refused &&
        turn_refused_dns_override_off(needs_.config, needs_.validator, wait))
        outcome = TRY(update_core(change, wait));
    if (outcome.is_valid() ||
        !TRY(build_with_accepted_text({.reason = outcome.text(), .fault = outcome.fault()}, wait)))
        return outcome;
    auto const with_accepted_text = TRY(apply_runtime_draft(change, wait));
    return with_accepted_text.is_valid() ? with_accepted_text : outcome;
}

Result<> RuntimeUpdater::follow_settings(Change const& change, Wait const& wait) {
    auto outcome = TRY(update_core_to_usable_text(change, wait));
    auto const problem = needs_.config.runtime.data()->profile_problem;
    if (!outcome.is_valid() && problem) {
        TRY(build_without_profile(*problem, wait));
        outcome = TRY(apply_runtime_draft(change, wait));
    }
    return outcome.is_valid() ? Result<>() : outcome.failure();
}

Result<ValidationOutcome> RuntimeUpdater::apply_runtime_draft(Change const& change, Wait const& wait) {
    if (needs_.run_state.get_running_mode() != RunningMode::NotRunning)
        if (auto const taken = TRY(find_port_conflict(change, wait)))
            return fail("proxy port {} is already in use", taken->port);
    return run_latest_config(change, wait);
}

Result<ValidationOutcome> RuntimeUpdater::run_latest_config(Change const&, Wait const& wait) {
    // A core that lacks only single settings has accepted all the rest.
    auto const update = TRY(needs_.manager.needed_update());
    auto const outcome = update == CoreUpdate::Patch ? ValidationOutcome() : TRY(check(wait));
    if (!outcome.is_valid()) return outcome;
    TRY(needs_.manager.apply_config_to_core(wait));
    needs_.selected_nodes.put_in_place(wait);
    tell_of_unused_keys();
    return outcome;
}

Result<ValidationOutcome> RuntimeUpdater::prepare_core_config(Change const&, Wait const& wait) {
    CurrentText const text(*needs_.config.profiles.latest());
    if (auto built = needs_.generator.generate_runtime_config(wait); !built)
        return ValidationOutcome::invalid(built.failure().message(), fault_of(built.failure()));
    auto outcome = TRY(check(wait));
    if (!outcome.is_valid()) return outcome;
    text.keep_as_accepted();
    TRY(needs_.generator.write_runtime_file());
    tell_of_unused_keys();
    return outcome;
}

Result<> RuntimeUpdater::prepare_fallback(Change const&, ProfileProblem const& problem, Wait const& wait) {
    auto const accepts_earlier_text = [&] {
        auto const outcome = check(wait);
        return outcome && outcome->is_valid();
    };
    if (!TRY(build_with_accepted_text(problem, wait)) || !accepts_earlier_text())
        TRY(build_without_profile(problem, wait));
    TRY(needs_.generator.write_runtime_file());
    tell_of_unused_keys();
    return {};
}

// Returns whether there is such a text that can be read.
Result<bool> RuntimeUpdater::build_with_accepted_text(ProfileProblem problem, Wait const& wait) {
    auto const profiles = with_accepted_text(*needs_.config.profiles.latest());
    if (!profiles || !needs_.generator.build_runtime_config(*profiles, wait))
        return wait.ended() ? Result<bool>(wait.failure()) : false;
    problem.kind = ProfileProblemKind::UpdateRefused;
    needs_.config.runtime.draft_mut([&](IRuntime& runtime) { runtime.profile_problem = problem; });
    return true;
}

Result<> RuntimeUpdater::build_without_profile(ProfileProblem const& problem, Wait const& wait) {
    TRY(needs_.generator.build_runtime_config(IProfiles(), wait));
    needs_.config.runtime.draft_mut([&](IRuntime& runtime) { runtime.profile_problem = problem; });
    return {};
}

Result<std::optional<probe_outcome::Conflict>> RuntimeUpdater::find_port_conflict(Change const&,
                                                                                  Wait const& wait) const {
    // The change may have moved the core to its next ports already.
    return conflict_of(probe_listener_change(needs_.manager.running_config(),
                                             needs_.config.runtime.latest()->config.value_or(Mapping()), wait,
                                             needs_.run_state.get_running_mode() == RunningMode::Service));
}

Result<> RuntimeUpdater::mark_unused_profile(Change& change, ValidationOutcome const& outcome) {
    auto& config = needs_.config;
    bool const is_refused = std::holds_alternative<validation::Invalid>(outcome);
    auto const current = config.profiles.data()->current;
    auto const runtime = config.runtime.data();
    bool const core_has_it =
        runtime->dns_override && runtime->dns_override->profile_uid == current.value_or("").view();
    if (!is_refused || !current || config.profiles.latest()->current != current) return {};
    if (core_has_it && !with_accepted_text(*config.profiles.data())) return {};
    change.discard();
    auto problem = why_unused(outcome);
    if (core_has_it) problem.kind = ProfileProblemKind::UpdateRefused;
    config.runtime.draft_mut([&](IRuntime& runtime) { runtime.profile_problem = problem; });
    return change.commit();
}

// Not before, since a configuration that the core refuses is of no concern.
void RuntimeUpdater::tell_of_unused_keys() const {
    auto const runtime = needs_.config.runtime.latest();
    auto const profile = runtime->dns_override ? runtime->dns_override->profile_uid : "";
    // A core that starts before its profile has been checked gets a configuration without one for a moment.
    if (profile.empty()) return;
    needs_.discarded_keys.report(profile, runtime->discarded_keys);
    needs_.left_out_keys.report(profile, runtime->left_out_keys);
}

Result<ValidationOutcome> RuntimeUpdater::check(Wait const& wait) {
    return needs_.validator.validate_runtime_config(TRY(needs_.generator.render_runtime_yaml()), wait);
}

}  // namespace tolmo
