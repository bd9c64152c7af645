// Brings the core up to date: builds its configuration from the store, has the core check it, writes its
// file and makes the core run with it.
//
//     auto outcome = TRY(updater.update_config(wait));
//     if (!outcome.is_valid()) …                       // all is as it was, and the outcome says why
//
// One update runs at a time. A second one is refused instead of waiting.
#pragma once

#include "brask-tolmo-draft/transaction.h"
#include "core/validate/validator.h"
#include "enhance/runtime_generator.h"

namespace tolmo {

class PageEvents;
class RunState;
class RuntimeUpdater;
class SelectedNodesReplay;

struct EndConfigUpdate {
    void operator()(RuntimeUpdater* updater) const;
};
// Exclusive right to update the configuration, released on destruction. Null if another update is running.
using ConfigUpdateGuard = std::unique_ptr<RuntimeUpdater, EndConfigUpdate>;

// For what must not be refused: the program has begun it by itself, or has stored its result already.
struct ExclusiveUpdate {
    ConfigChangeLock::Held held;
    ConfigUpdateGuard guard;
};

// The guard, if the list is saved and the core runs with it; else why not.
using ProfilesUpdateResult = std::variant<ValidationOutcome, ConfigUpdateGuard>;

class RuntimeUpdater {
public:
    // Makes the core run with the configuration in this file.
    using Apply = std::function<Result<>(std::filesystem::path const& file, Wait const& wait)>;
    struct Needs {
        Config& config;
        RuntimeGenerator& generator;
        Validator& validator;
        RunState& run_state;
        SelectedNodesReplay& replay;
        PageEvents& events;
        std::atomic<bool> const& exiting;  // while it is set, nothing is changed any more
        Apply apply_config_to_core;
        // Called after each update, when the next may already have begun.
        std::function<void()> on_end;
    };
    explicit RuntimeUpdater(Needs needs) : needs_(std::move(needs)) {}

    // Builds it anew, from the store's latest values, drafts included.
    Result<ValidationOutcome> update_config(Wait const& wait) { return update_config_with_force(true, wait); }
    // Without `force` it is skipped within 300 ms of the last update's beginning.
    Result<ValidationOutcome> update_config_with_force(bool force, Wait const& wait);
    // For a change that no other update may build with: the caller takes the guard before it makes the change,
    // and keeps it until that is committed or undone. The outcome is busy if the guard is null.
    Result<ValidationOutcome> update_config_under(ConfigUpdateGuard const& guard, Wait const& wait,
                                                  bool force = true);
    // Where only a valid configuration will do.
    Result<> update_config_and_require_valid(Wait const& wait);
    // For a list of profiles that isn't stored yet; saves it once the core runs with it. After a failure the core
    // is brought back to `previous`. The caller commits the list and replays its nodes.
    Result<ProfilesUpdateResult> update_config_forced_with_profiles(IProfiles const& candidate,
                                                                    IProfiles const& previous,
                                                                    Wait const& wait);
    // Changes it until it is next built anew.
    Result<ValidationOutcome> edit_config(std::function<Result<>(IRuntime&)> const& edit, Wait const& wait);

    // For larger changes, of which an update is one step.
    ConfigUpdateGuard try_begin_update();
    Result<ConfigUpdateGuard> begin_update();  // fails in place of returning null
    Result<ExclusiveUpdate> wait_for_exclusive_update(Wait const& wait);
    // Builds the draft of the store's runtime layer, makes the core run with it, and commits it once it does.
    Result<> update_within(ConfigUpdateGuard const& guard, Wait const& wait) {
        return update_within(guard, needs_.apply_config_to_core, wait);
    }
    // The same where a reload wouldn't do.
    Result<> update_within(ConfigUpdateGuard const& guard, Apply const& apply, Wait const& wait);

private:
    friend EndConfigUpdate;
    using Prepare = std::function<Result<>()>;  // makes the runtime draft

    Result<ValidationOutcome> try_update(ConfigUpdateGuard const& guard, bool force, Prepare const& prepare,
                                         Wait const& wait);
    Result<ValidationOutcome> apply_runtime_config(ConfigUpdateGuard const& guard, Prepare const& prepare,
                                                   Wait const& wait);
    Result<ValidationOutcome> regenerate_and_apply(ConfigUpdateGuard const& guard, IProfiles const& profiles,
                                                   Wait const& wait);
    Result<ValidationOutcome> render_validate_and_apply(ConfigUpdateGuard const& guard, Apply const& apply,
                                                        Wait const& wait);
    Result<> restore_previous_core_config(ConfigUpdateGuard const& guard, IProfiles const& previous,
                                          Wait const& wait);

    Needs const needs_;
    std::mutex mutex_;
    std::condition_variable_any update_ended_;
    bool is_updating_ = false;
    std::optional<Instant> last_config_update_;  // under the guard
};

}  // namespace tolmo
