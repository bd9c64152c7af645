/*
 * Builds the runtime configuration from profile, base and settings, and has it tried: on the
 * running core, or by a check alone before a start. An invalid outcome leads on to a search: first
 * single refused nodes are left out, then substitutes are tried, such as a base with fewer values,
 * a text without its geo data, or the text that the core accepted before. A failed Result instead
 * leaves through TRY, and the search ends. What was built stays in the runtime draft, which
 * callers commit or discard; mark_unused_profile alone does this itself.
 */
#include "core/manager/runtime_updater.h"

#include "brask-tolmo-config-render/geo_conditions.h"
#include "brask-tolmo-faults/fault.h"
#include "config/profile_list.h"
#include "core/manager/core_manager.h"
#include "core/manager/refused_documents.h"
#include "core/runstate/run_state.h"
#include "core/validate/refused_nodes.h"
#include "tracing-marlow/span.h"

namespace tolmo {

// A check that ran out of time has proved nothing against the profile, so it is told apart from a
// refusal. may_suit_other_values then stops the search for substitutes of the newest text.
ProfileProblem why_unused(ValidationOutcome const& outcome) {
    auto const* refusal = std::get_if<validation::Invalid>(&outcome);
    bool const is_late = refusal && refusal->kind == ValidationErrorKind::Timeout;
    return {outcome.text(), is_late ? ProfileProblemKind::BeingChecked : ProfileProblemKind::Refused,
            outcome.fault()};
}

namespace {

// Limits the searches, not a single attempt: try_latest counts it from the end of its first
// attempt, use_substitute over all substitutes together.
constexpr auto longest_search = std::chrono::seconds(10);

// Both the groups kept by refuse_groups and those compared in check go through here, so that the
// rest of a configuration, such as its ports, plays no part.
Mapping groups_in(Mapping const& config) {
    Mapping groups;
    for (auto const key : {"proxy-groups", "proxies", "proxy-providers"}) groups.set(key, config[key]);
    return groups;
}

// What takes too long would do so with other values, too.
bool may_suit_other_values(ProfileProblem const& problem) {
    return problem.kind == ProfileProblemKind::Refused &&
           (!problem.fault || problem.fault->kind != FaultKind::CheckTimeExceeded);
}

}  // namespace

Result<ValidationOutcome> RuntimeUpdater::update_core(Change const& change, Wait const& wait) {
    return update_core_or_use(Substitutes::OfNewestText, change, wait);
}

Result<ValidationOutcome> RuntimeUpdater::update_core_to_usable_text(Change const& change, Wait const& wait) {
    return update_core_or_use(Substitutes::All, change, wait);
}

Result<ValidationOutcome> RuntimeUpdater::update_core_or_use(Substitutes substitutes, Change const& change,
                                                             Wait const& wait) {
    Span span("update_core");
    CurrentText const text(*needs_.config.profiles.latest());
    auto const outcome = TRY(build_and_try([&] { return apply_runtime_draft(change, wait); }, wait));
    // Only a text that the core has taken is kept, since a later refusal falls back on it.
    if (outcome.is_valid()) text.keep_as_accepted(*needs_.config.runtime.latest());
    if (!std::holds_alternative<validation::Invalid>(outcome)) return outcome;
    // A substitute that works is reported as valid. That the profile's newest text isn't in use
    // can be seen from the runtime configuration's profile_problem.
    return TRY(apply_substitute(substitutes, change, why_unused(outcome), wait)) ? ValidationOutcome()
                                                                                 : outcome;
}

Result<bool> RuntimeUpdater::update_core_after_refusal(Change const& change, ProfileProblem const& problem,
                                                       Wait const& wait) {
    // If single nodes are to blame, the newest text is built again without them, which keeps more
    // of the profile than a substitute would.
    if (may_suit_other_values(problem) && find_refused_nodes(Substitute::Newest, wait))
        return TRY(update_core_or_use(Substitutes::All, change, wait)).is_valid();
    return apply_substitute(Substitutes::All, change, problem, wait);
}

Result<ValidationOutcome> RuntimeUpdater::build_and_try(Attempt const& attempt, Wait const& wait) {
    // A configuration that can't be built is an invalid outcome, not a failure, so that
    // substitutes are tried for it as well.
    if (auto const built = needs_.generator.generate_runtime_config(wait); !built)
        return ValidationOutcome::invalid(built.failure().message(), fault_of(built.failure()));
    return try_latest(attempt, {Substitute::Newest, {}}, wait);
}

Result<ValidationOutcome> RuntimeUpdater::try_latest(Attempt const& attempt, Substitute const& built,
                                                     Wait const& wait) {
    auto outcome = TRY(attempt());
    Wait const limit(wait, longest_search);  // behind the first attempt, which alone can take longer
    // One round may uncover the next bad node, so this repeats until the core accepts, nothing
    // more is found, the time is up, or the problem is of a kind that other values can't cure.
    while (std::holds_alternative<validation::Invalid>(outcome) && !limit.ended() &&
           may_suit_other_values(why_unused(outcome)) && find_refused_nodes(built.text, wait)) {
        // Passes on what the substitute already leaves out. Otherwise the rebuilt configuration
        // would contain those geo data again.
        if (auto const left_out = needs_.generator.leave_out_anew(built.without, wait); !left_out)
            return ValidationOutcome::invalid(left_out.failure().message(), fault_of(left_out.failure()));
        outcome = TRY(attempt());
    }
    return outcome;
}

// None if the accepted text is asked for and there isn't any.
std::optional<IProfiles> RuntimeUpdater::profiles_with(Substitute::Text text) const {
    auto const newest = needs_.config.profiles.latest();
    return text == Substitute::Accepted ? with_accepted_text(*newest) : std::optional(*newest);
}

bool RuntimeUpdater::find_refused_nodes(Substitute::Text text, Wait const& wait) {
    auto const& config = needs_.config;
    // The nodes must come from the text that was built. With the wrong one, refused nodes wouldn't
    // match those of the configuration.
    return needs_.refused_nodes.find(
        config.runtime.latest()->config.value_or(Mapping()),
        needs_.generator.nodes_of_subscription(profiles_with(text).value_or(IProfiles())), needs_.validator,
        wait);
}

Result<bool> RuntimeUpdater::apply_substitute(Substitutes allowed, Change const& change,
                                              ProfileProblem const& problem, Wait const& wait) {
    return use_substitute(allowed, problem, [&] { return apply_runtime_draft(change, wait); }, wait);
}

Result<> RuntimeUpdater::follow_settings(Change const& change, Wait const& wait) {
    auto outcome = TRY(update_core_to_usable_text(change, wait));
    auto const problem = needs_.config.runtime.data()->profile_problem;
    // A committed problem of another kind than UpdateRefused means that the core already runs
    // without the profile. Then a change of settings must not fail because of that profile, so the
    // configuration is built without it again.
    if (!outcome.is_valid() && problem && problem->kind != ProfileProblemKind::UpdateRefused) {
        TRY(build_without_profile(*problem, wait));
        outcome = TRY(apply_runtime_draft(change, wait));
    }
    return outcome.is_valid() ? Result<>() : outcome.failure();
}

Result<ValidationOutcome> RuntimeUpdater::apply_runtime_draft(Change const& change, Wait const& wait) {
    // Ports are compared only while a core runs. A taken port is a failure and not an invalid
    // outcome, so no other text is tried because of it.
    if (needs_.run_state.get_running_mode() != RunningMode::NotRunning)
        if (auto const taken = TRY(find_port_conflict(change, wait)))
            return fail("proxy port {} is already in use", taken->port);
    return run_latest_config(change, wait);
}

Result<ValidationOutcome> RuntimeUpdater::run_latest_config(Change const&, Wait const& wait) {
    // A core that lacks only single settings has accepted all the rest.
    auto const update = TRY(needs_.manager.needed_update());
    // A patch skips the check. Otherwise nothing reaches the core that the validator hasn't
    // accepted.
    auto const outcome = update == CoreUpdate::Patch ? ValidationOutcome() : TRY(check(wait));
    if (!outcome.is_valid()) return outcome;
    TRY(needs_.manager.apply_config_to_core(wait));
    tell_of_unused_keys();
    return outcome;
}

// Like update_core, but for a core that is yet to start: the configuration is only checked and
// then written to the file. Substitutes are left to prepare_fallback.
Result<ValidationOutcome> RuntimeUpdater::prepare_core_config(Change const&, Wait const& wait) {
    CurrentText const text(*needs_.config.profiles.latest());
    auto outcome = TRY(build_and_try([&] { return check(wait); }, wait));
    if (!outcome.is_valid()) return outcome;
    text.keep_as_accepted(*needs_.config.runtime.latest());
    TRY(needs_.generator.write_runtime_file());
    tell_of_unused_keys();
    return outcome;
}

Result<> RuntimeUpdater::prepare_fallback(Change const&, ProfileProblem const& problem, Wait const& wait) {
    // A check that can't be carried out counts as a refusal here, so that the search goes on to
    // the configuration without a profile. Only the end of the wait breaks it off.
    auto const try_it = [&]() -> Result<ValidationOutcome> {
        auto outcome = check(wait);
        if (wait.ended()) return wait.failure();
        return outcome ? outcome : ValidationOutcome::invalid(outcome.failure().message());
    };
    if (!TRY(use_substitute(Substitutes::All, problem, try_it, wait)))
        TRY(build_without_profile(problem, wait));
    TRY(needs_.generator.write_runtime_file());
    tell_of_unused_keys();
    return {};
}

// In place of a refused configuration

Result<bool> RuntimeUpdater::use_substitute(Substitutes allowed, ProfileProblem problem,
                                            Attempt const& attempt, Wait const& wait) {
    auto& config = needs_.config;
    CurrentText const text(*config.profiles.latest());
    bool const is_refused = may_suit_other_values(problem);
    // The first base is the user's own, the next lacks what is refused together with this profile,
    // the last what is refused without any. A base equal to the one before it isn't added, so
    // there are one to three.
    std::vector<UsableBase> bases{{config.core_config.latest()->config}};
    if (is_refused) {
        auto const refused = config.runtime.latest()->config.value_or(Mapping());
        for (auto const& profile : {refused, Mapping()}) {
            auto usable =
                without_refused_values(*config.core_config.latest(), profile, needs_.validator, wait);
            if (usable.config != bases.back().config) bases.push_back(std::move(usable));
        }
    }
    // Each attempt can take the core long. Then only the text counts that it has accepted before.
    Wait const limit(wait, longest_search);
    auto const try_with = [&](std::span<UsableBase const> some,
                              Substitute const& substitute) -> Result<bool> {
        bool const is_newest = substitute.text == Substitute::Newest;
        for (auto const& base : some) {
            // After the time limit, the newest text is skipped, and the accepted one gets a single
            // attempt with the last base. The addresses can be compared because every span passed
            // in points into bases.
            if (limit.ended() && (is_newest || &base != &bases.back())) continue;
            // False if the text can't be read, or if leaving out the geo data changes nothing.
            // Another base wouldn't help, so the whole substitute is given up.
            if (!TRY(build_substitute(substitute, problem, base.config, wait))) return false;
            auto const outcome = TRY(try_latest(attempt, substitute, limit));
            if (outcome.is_valid()) {
                report_lost_values(base, config.documents);
                if (is_newest) text.keep_as_accepted(*needs_.config.runtime.latest());
                // The problem noted from here on is the one seen with a reduced base, which is
                // closer to the profile's own. substitutes_for below works with it too.
                return true;
            }
            // A wrong value in the base configuration can have hidden it.
            if (is_newest && substitute.without.empty()) problem = why_unused(outcome);
        }
        return false;
    };
    auto const try_all = [&](std::span<UsableBase const> for_newest) -> Result<bool> {
        // Tried before the list of substitutes, since this costs no part of the profile's text.
        if (is_refused && TRY(try_with(for_newest, {Substitute::Newest, {}}))) return true;
        for (auto const& substitute : substitutes_for(problem, allowed))
            if (TRY(try_with(bases, substitute))) return true;
        return false;
    };
    // The first has just been refused, but the core removes geo data that it finds damaged, and can do without.
    bool const lacked_data = problem.fault && problem.fault->kind == FaultKind::GeoDataMissing;
    // The user's DNS settings stay on if any text suits them. They may also name a list that the geo data lack.
    if (TRY(try_all(std::span(bases).subspan(lacked_data ? 0 : 1)))) return true;
    // The last resort. With the override off, the first base has not been tried yet, so all of
    // them are.
    return is_refused && allowed == Substitutes::All && !limit.ended() &&
                   turn_refused_dns_override_off(config, needs_.validator, wait)
               ? try_all(bases)
               : false;
}

// The order is that of preference. A refusal that names a known file gives: newest without that
// file, newest without all, accepted, accepted without all. If none is named, it gives: accepted,
// accepted without all, newest without all. With OfNewestText the accepted ones drop out, so a
// refusal without a file then gives an empty list.
std::vector<RuntimeUpdater::Substitute> RuntimeUpdater::substitutes_for(ProfileProblem const& problem,
                                                                        Substitutes allowed) {
    using enum Substitute::Text;
    std::set<std::string_view> const all(geo_data::all.begin(), geo_data::all.end());
    bool const is_refused = may_suit_other_values(problem);
    auto const values = problem.fault.value_or(Fault()).values;
    auto const incomplete = values.find("file");  // mostly, one file lacks a list
    std::vector<Substitute> substitutes;
    if (is_refused && incomplete != values.end()) {
        // A file that isn't among the known ones can't be left out by itself, so only the entry
        // for all of them is added.
        if (auto const file = all.find(incomplete->second); file != all.end())
            substitutes.push_back({Newest, {*file}});
        substitutes.push_back({Newest, all});
    }
    if (allowed == Substitutes::All) {
        substitutes.push_back({Accepted, {}});
        substitutes.push_back({Accepted, all});  // the core may have taken that text, too, only without them
        // A mistake in one rule may cost the others that need geo data only if there is no other text.
        if (is_refused && incomplete == values.end()) substitutes.push_back({Newest, all});
    }
    return substitutes;
}

Result<bool> RuntimeUpdater::build_substitute(Substitute const& substitute, ProfileProblem const& problem,
                                              Mapping const& base, Wait const& wait) {
    auto const profiles = profiles_with(substitute.text);
    if (!profiles || !TRY(build(*profiles, base, wait))) return false;
    if (substitute.text == Substitute::Accepted)
        needs_.config.runtime.draft_mut([&](IRuntime& runtime) {
            // Has to follow the build, as it edits the configuration that this has put into the
            // draft. The kind says that an earlier text is in use, which follow_settings relies
            // on.
            runtime.profile_problem = problem;
            runtime.profile_problem->kind = ProfileProblemKind::UpdateRefused;
        });
    if (substitute.without.empty()) return true;
    auto const before = needs_.config.runtime.latest()->config;
    auto const left_out = needs_.generator.leave_out_anew(substitute.without, wait);
    if (wait.ended()) return wait.failure();
    needs_.config.runtime.draft_mut([&](IRuntime& runtime) { runtime.geo_data_fault = problem.fault; });
    // If nothing was left out, the configuration is the one from before, and trying it would only
    // cost time.
    return left_out && needs_.config.runtime.latest()->config != before;
}

// Returns whether the profile can be read.
Result<bool> RuntimeUpdater::build(IProfiles const& profiles, Mapping const& base, Wait const& wait) {
    auto const built = needs_.generator.build_runtime_config(profiles, base, wait);
    // An ended wait must not look like an unreadable profile, or the search would go on to the
    // next substitute.
    return wait.ended() ? Result<bool>(wait.failure()) : built.ok();
}

Result<> RuntimeUpdater::build_without_profile(ProfileProblem const& problem, Wait const& wait) {
    // Checked against an empty profile, as the base has to stand alone here.
    auto const base =
        without_refused_values(*needs_.config.core_config.latest(), Mapping(), needs_.validator, wait);
    TRY(needs_.generator.build_runtime_config(IProfiles(), base.config, wait));
    report_lost_values(base, needs_.config.documents);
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

// Commits the reason why the current profile isn't used, and nothing else. It does so only if the
// outcome is a refusal and the change hasn't selected another profile, to which the outcome would
// belong.
Result<> RuntimeUpdater::mark_unused_profile(Change& change, ValidationOutcome const& outcome) {
    auto& config = needs_.config;
    bool const is_refused = std::holds_alternative<validation::Invalid>(outcome);
    auto const current = config.profiles.data()->current;
    auto const runtime = config.runtime.data();
    bool const core_has_it =
        runtime->dns_override && runtime->dns_override->profile_uid == current.value_or("").view();
    if (!is_refused || !current || config.profiles.latest()->current != current) return {};
    // The core runs this profile, but there is no accepted text to speak of, so it isn't marked as
    // refused.
    if (core_has_it && !with_accepted_text(*config.profiles.data())) return {};
    // Discarded first, or the commit below would also save the drafts that the core has just
    // refused.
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
    needs_.left_out_nodes.report(profile, runtime->left_out_nodes);
}

// Takes the committed configuration, not the draft. The list only grows and lasts as long as this
// object.
void RuntimeUpdater::refuse_groups(Change const&) {
    refused_groups_.push_back(groups_in(needs_.config.runtime.data()->config.value_or(Mapping())));
}

Result<ValidationOutcome> RuntimeUpdater::check(Wait const& wait) {
    // Stops groups that are known to hang the core before another check can spend its time on
    // them. The kind of fault also makes may_suit_other_values say no, so no other values are
    // tried with the same groups.
    if (std::ranges::count(refused_groups_, groups_in(TRY(needs_.generator.latest_config()))) > 0)
        return ValidationOutcome::invalid("the core hangs over the groups",
                                          Fault{FaultKind::CheckTimeExceeded});
    return needs_.validator.validate_runtime_config(TRY(needs_.generator.render_runtime_yaml()), wait);
}

}  // namespace tolmo
