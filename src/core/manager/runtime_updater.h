// Brings the core up to date: builds its configuration from the store, has the core check it, writes its
// file and makes the core run with it.
//
//     auto outcome = TRY(updater.update_config(wait));
//     if (!outcome.is_valid()) …                       // all is as it was, and the outcome says why
//
// One change at a time takes this way. Nobody waits for his turn: whoever comes second is refused.
#pragma once

#include "brask-tolmo-draft/transaction.h"
#include "core/validate/validator.h"
#include "enhance/runtime_generator.h"

namespace tolmo {

class RuntimeUpdater {
    struct EndTurn {
        void operator()(RuntimeUpdater* updater) const;
    };

public:
    struct Needs {
        Config& config;
        RuntimeGenerator& generator;
        Validator& validator;
        std::atomic<bool> const& exiting;  // while it is set, nothing is changed any more
        // Makes the core run with the configuration in this file.
        std::function<Result<>(std::filesystem::path const& file, Wait const& wait)> apply_config_to_core;
        // Called after each turn, when the next may already have begun.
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

    // For larger changes, of which this is a part: whoever takes a turn has it as long as he keeps this. It
    // is null while somebody else has it.
    using Turn = std::unique_ptr<RuntimeUpdater, EndTurn>;
    Turn take_turn();
    // Makes the core run with the draft of the store's runtime layer, and commits that once it does.
    Result<ValidationOutcome> apply_runtime_draft(Turn const& turn, Wait const& wait);

private:
    // `prepare` makes the draft.
    Result<ValidationOutcome> change(std::function<Result<>()> const& prepare, Wait const& wait);

    Needs const needs_;
    std::atomic<bool> is_taken_ = false;
};

}  // namespace tolmo
