/*
 * Carries a change from its beginning to the point where core and desktop agree with the committed
 * settings again. The updates share one path, which answers Busy while another is under way,
 * applies the debounce, and commits only a valid outcome. The change is handed on by move, and
 * letting go of it is what allows the next one to begin.
 */
#include "core/manager/changes.h"

#include "brask-tolmo-logging/log.h"
#include "config/proxy_chain.h"
#include "core/manager/core_manager.h"
#include "core/manager/reconciler.h"
#include "core/selection/open_connections.h"
#include "tracing-marlow/span.h"

namespace tolmo {

namespace {

ValidationOutcome skipped(ValidationSkipReason reason) { return validation::Skipped{reason}; }

}  // namespace

// Readiness is read first, because the change may stop or restart the core, and `make` needs to
// know how it was before.
bool Changes::begin(Change& change, Wait const& wait) {
    bool const core_is_ready = needs_.manager.core_is_ready();
    needs_.reconciler.keep_chosen_mode(change, wait);
    return core_is_ready;
}

void Changes::end(Change change, bool core_is_wanted, Wait const& wait) {
    // Drafts go first, so that the reconciler sees committed values only.
    change.discard();
    if (auto agreed = needs_.reconciler.reconcile(change, core_is_wanted, wait); !agreed)
        log_error(LogCategory::Core, "core and desktop do not follow the settings: {}",
                  agreed.failure().full());
    {
        // Moved into this block so that it is destroyed at the closing brace, before the callback,
        // which may lead to a new change.
        auto const released = std::move(change);
    }
    needs_.on_end();
}

void Changes::restore_agreement(bool core_is_wanted, Wait const& wait) {
    if (auto change = needs_.config.begin_change(wait)) end(change.take(), core_is_wanted, wait);
}

// Updates

Result<ValidationOutcome> Changes::update_config_with_force(bool force, Wait const& wait) {
    Span span("update_config_with_force");
    span.record("force", force);
    if (needs_.exiting) return skipped(ValidationSkipReason::Exiting);
    return make_update(needs_.config.begin_update(wait), force, wait,
                       [&](Change const& change) { return needs_.updater.update_core(change, wait); });
}

// The change has already begun, so Busy can't be the outcome, and being forced, it isn't debounced
// either.
Result<ValidationOutcome> Changes::update_config_after(Change change, Wait const& wait) {
    if (needs_.exiting) return skipped(ValidationSkipReason::Exiting);
    return make_update(std::move(change), true, wait,
                       [&](Change const& change) { return needs_.updater.update_core(change, wait); });
}

Result<ValidationOutcome> Changes::set_proxy_chain(List const& names, Wait const& wait) {
    if (needs_.exiting) return skipped(ValidationSkipReason::Exiting);
    auto& runtime = needs_.config.runtime;
    auto const outcome = TRY(make_update(
        needs_.config.begin_update(wait), true, wait, [&](Change const& change) -> Result<ValidationOutcome> {
            // Checked before the draft is touched, so a bad list fails with the chain as it was.
            TRY(check_proxy_chain(runtime.data()->config.value_or(Mapping()), names));
            runtime.draft_mut([&](IRuntime& draft) {
                draft.chain.reset();
                // A chain takes at least two hops; a single name clears it just like an empty
                // list.
                if (names.size() > 1) draft.chain.emplace(names);
            });
            return needs_.updater.update_core_to_usable_text(change, wait);
        }));
    // The core has open connections reach their node as before.
    if (outcome.is_valid()) needs_.connections.end(OpenConnections::AllButLocal);
    return outcome;
}

Result<ValidationOutcome> Changes::make_update(Result<Change> begun, bool force, Wait const& wait,
                                               Update const& update) {
    // Only an update under way becomes an outcome. Other failures to begin are passed on as
    // failures.
    if (!begun && !begun.failure().find<UpdateUnderWay>()) return begun.failure();
    if (!begun) {
        log_debug(LogCategory::Core, "Configuration update is already running");
        return ValidationOutcome(validation::Busy());
    }
    return make(begun.take(), wait, [&](Change& change) -> Result<ValidationOutcome> {
        if (force) {
            // A forced update restarts the interval too, so an unforced one 100 ms later is
            // skipped.
            updates_.restart();
        } else if (!updates_.admit()) {
            log_debug(LogCategory::Core, "Skipping config update due to debounce");
            return skipped(ValidationSkipReason::Debounced);
        }
        auto outcome = TRY(update(change));
        // An outcome that isn't valid commits nothing here, and drafts still open are discarded in
        // `end`.
        TRY(outcome.is_valid() ? change.commit() : needs_.updater.mark_unused_profile(change, outcome));
        return outcome;
    });
}

}  // namespace tolmo
