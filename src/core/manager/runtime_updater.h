// Brings the core to what the store says: builds its configuration from the latest values, drafts included, has the
// core check it and makes the core run with it. The only place that does.
//
//     auto const outcome = TRY(updater.update_core(change, wait));
//     if (!outcome.is_valid()) …                       // says why; the core has not been touched
//
// What it builds stays a draft until the change is committed. After a failure the core may run with anything: the end
// of the change (changes.h) takes it back to what is committed.
#pragma once

#include "config/change.h"
#include "core/listener_probe.h"
#include "core/validate/validator.h"
#include "enhance/keys_notice.h"
#include "enhance/runtime_generator.h"

namespace tolmo {

class CoreManager;
class RefusedNodes;
class RunState;

// Of a profile that the core hasn't accepted, and so runs without.
ProfileProblem why_unused(ValidationOutcome const& outcome);

class RuntimeUpdater {
public:
    struct Needs {
        Config& config;
        RuntimeGenerator& generator;
        Validator& validator;
        RefusedNodes& refused_nodes;
        DiscardedKeysNotice& discarded_keys;
        LeftOutKeysNotice& left_out_keys;
        LeftOutNodesNotice& left_out_nodes;
        RunState& run_state;
        CoreManager& manager;
    };
    explicit RuntimeUpdater(Needs needs) : needs_(needs) {}

    // For a change that the core has refused. A first profile is the current one from its import on, and an update's text
    // stays too: then the page must say what the core runs with.
    Result<> mark_unused_profile(Change& change, ValidationOutcome const& outcome);

    // If the core refuses values of the base configuration, or a profile for what its geo data hold, it goes without
    // these.
    Result<ValidationOutcome> update_core(Change const& change, Wait const& wait);
    // Like update_core, but if need be the core also goes without the user's DNS settings, or with the text of the
    // profile that it accepted before.
    Result<ValidationOutcome> update_core_to_usable_text(Change const& change, Wait const& wait);
    // Like update_core_to_usable_text, for a configuration that is known to be refused. Returns whether anything of the
    // profile is in use.
    Result<bool> update_core_after_refusal(Change const& change, ProfileProblem const& problem,
                                           Wait const& wait);
    // For a change that leaves the profile alone. A core that runs without its text, since that can't be used, goes on
    // so.
    Result<> follow_settings(Change const& change, Wait const& wait);
    // For a caller that has edited the runtime draft itself.
    Result<ValidationOutcome> apply_runtime_draft(Change const& change, Wait const& wait);
    // Only checks and applies what has been built before, also if another program has one of its ports.
    Result<ValidationOutcome> run_latest_config(Change const& change, Wait const& wait);

    // Only builds, checks and writes, for a core that is yet to start.
    Result<ValidationOutcome> prepare_core_config(Change const& change, Wait const& wait);
    // Like prepare_core_config, for a configuration that has this problem: as much of it as the core accepts, or else
    // without the profile.
    Result<> prepare_fallback(Change const& change, ProfileProblem const& problem, Wait const& wait);

    // For a core that hangs over the groups that it runs with, which no check shows. They count as refused from now on.
    void refuse_groups(Change const& change);

    // A port that the draft asks for beyond those of the running core, and that another program has.
    Result<std::optional<probe_outcome::Conflict>> find_port_conflict(Change const& change,
                                                                      Wait const& wait) const;

private:
    Result<ValidationOutcome> check(Wait const& wait);
    enum class Substitutes : std::uint8_t { OfNewestText, All };
    Result<ValidationOutcome> update_core_or_use(Substitutes substitutes, Change const& change,
                                                 Wait const& wait);
    struct Substitute {
        enum Text : std::uint8_t { Newest, Accepted } text;  // of the profile
        std::set<std::string_view> without;                  // these files of geo data
    };
    std::optional<IProfiles> profiles_with(Substitute::Text text) const;  // none without an accepted text
    using Attempt = std::function<Result<ValidationOutcome>()>;
    Result<ValidationOutcome> build_and_try(Attempt const& attempt, Wait const& wait);
    // Tries what was built last, and once more if the core refuses nodes of a subscription, which are then left out.
    Result<ValidationOutcome> try_latest(Attempt const& attempt, Substitute const& built, Wait const& wait);
    bool find_refused_nodes(Substitute::Text text, Wait const& wait);
    void tell_of_unused_keys() const;
    // Builds what may do in place of a refused configuration, the best first, until one is taken.
    Result<bool> apply_substitute(Substitutes allowed, Change const& change, ProfileProblem const& problem,
                                  Wait const& wait);
    Result<bool> use_substitute(Substitutes allowed, ProfileProblem problem, Attempt const& attempt,
                                Wait const& wait);
    // Beside the newest text as it is.
    static std::vector<Substitute> substitutes_for(ProfileProblem const& problem, Substitutes allowed);
    // Returns false if there is nothing of the kind.
    Result<bool> build_substitute(Substitute const& substitute, ProfileProblem const& problem,
                                  Mapping const& base, Wait const& wait);
    Result<bool> build(IProfiles const& profiles, Mapping const& base, Wait const& wait);
    Result<> build_without_profile(ProfileProblem const& problem, Wait const& wait);

    Needs const needs_;
    // With all that chooses their nodes, but not what downloaded lists hold.
    std::vector<Mapping> refused_groups_;
};

}  // namespace tolmo
