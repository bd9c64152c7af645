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

class RuntimeUpdater;
struct EndConfigUpdate {
    void operator()(RuntimeUpdater* updater) const;
};
// Exclusive right to update the configuration, released on destruction. Null if another update is running.
using ConfigUpdateGuard = std::unique_ptr<RuntimeUpdater, EndConfigUpdate>;

class RuntimeUpdater {
public:
    struct Needs {
        Config& config;
        RuntimeGenerator& generator;
        Validator& validator;
        std::atomic<bool> const& exiting;  // while it is set, nothing is changed any more
        // Makes the core run with the configuration in this file.
        std::function<Result<>(std::filesystem::path const& file, Wait const& wait)> apply_config_to_core;
        // Called after each update, when the next may already have begun.
        std::function<void()> on_end;
    };
    explicit RuntimeUpdater(Needs needs) : needs_(std::move(needs)) {}

    // Builds it anew, from the store's latest values, drafts included.
    Result<ValidationOutcome> update_config(Wait const& wait);
    // The same for a list of profiles that isn't stored yet.
    Result<ValidationOutcome> update_config(IProfiles const& profiles, Wait const& wait);
    // Where only a valid configuration will do.
    Result<> update_config_and_require_valid(Wait const& wait);
    // Changes it until it is next built anew.
    Result<ValidationOutcome> edit_config(std::function<void(Mapping&)> const& edit, Wait const& wait);

    // For larger changes, of which an update is one step.
    ConfigUpdateGuard try_begin_update();
    // Makes the core run with the draft of the store's runtime layer, and commits that once it does.
    Result<ValidationOutcome> apply_runtime_draft(ConfigUpdateGuard const& guard, Wait const& wait);

private:
    friend EndConfigUpdate;

    // `prepare` makes the draft.
    Result<ValidationOutcome> change(std::function<Result<>()> const& prepare, Wait const& wait);

    Needs const needs_;
    std::atomic<bool> is_updating_ = false;
};

}  // namespace tolmo
