#include "core/manager/changes.h"

#include "brask-tolmo-logging/log.h"
#include "config/proxy_chain.h"
#include "core/manager/core_manager.h"
#include "core/manager/reconciler.h"
#include "tracing-marlow/span.h"

namespace tolmo {

namespace {

ValidationOutcome skipped(ValidationSkipReason reason) { return validation::Skipped{reason}; }

}  // namespace

bool Changes::begin(Change& change, Wait const& wait) {
    bool const core_is_ready = needs_.manager.core_is_ready() || std::exchange(was_called_off_, false);
    needs_.reconciler.keep_chosen_mode(change, wait);
    return core_is_ready;
}

void Changes::end(Change change, bool core_is_wanted, Wait const& wait) {
    change.discard();
    auto const agreed =
        next_brings_other_profile() ? Result<>() : needs_.reconciler.reconcile(change, core_is_wanted, wait);
    if (!agreed)
        log_error(LogCategory::Core, "core and desktop do not follow the settings: {}",
                  agreed.failure().full());
    {
        auto const released = std::move(change);
    }
    needs_.on_end();
}

// Then what the core does now need not agree with what is committed.
bool Changes::next_brings_other_profile() {
    std::lock_guard guard(mutex_);
    auto const called_off = std::exchange(called_off_, std::nullopt);
    return was_called_off_ = called_off && called_off == needs_.config.profiles.data()->current;
}

void Changes::restore_agreement(bool core_is_wanted, Wait const& wait) {
    if (auto change = needs_.config.begin_change(wait)) end(change.take(), core_is_wanted, wait);
}

// Updates

Result<ValidationOutcome> Changes::update_config_with_force(bool force, Wait const& wait) {
    Span span("update_config_with_force");
    span.record("force", force);
    if (needs_.exiting) return skipped(ValidationSkipReason::Exiting);
    return rebuild(needs_.config.begin_update(wait), force, wait, update_core());
}

Result<ValidationOutcome> Changes::update_config_after(Change change, Wait const& wait) {
    if (needs_.exiting) return skipped(ValidationSkipReason::Exiting);
    return rebuild(std::move(change), true, wait, update_core());
}

Result<ValidationOutcome> Changes::set_proxy_chain(List const& names, Wait const& wait) {
    if (needs_.exiting) return skipped(ValidationSkipReason::Exiting);
    auto& runtime = needs_.config.runtime;
    return rebuild(needs_.config.begin_update(wait), true, wait,
                   [&](Change const& change, Wait const& wait) -> Result<ValidationOutcome> {
                       TRY(check_proxy_chain(runtime.data()->config.value_or(Mapping()), names));
                       runtime.draft_mut([&](IRuntime& draft) {
                           draft.chain.reset();
                           if (names.size() > 1) draft.chain.emplace(names);
                       });
                       return needs_.updater.update_core_to_usable_text(change, wait);
                   });
}

Changes::Update Changes::update_core() const {
    return
        [this](Change const& change, Wait const& wait) { return needs_.updater.update_core(change, wait); };
}

Result<ValidationOutcome> Changes::rebuild(Result<Change> begun, bool force, Wait const& wait,
                                           Update const& update) {
    if (!begun && !begun.failure().find<UpdateUnderWay>()) return begun.failure();
    if (!begun) {
        log_debug(LogCategory::Core, "Configuration update is already running");
        return ValidationOutcome(validation::Busy());
    }
    auto const profile = needs_.config.profiles.data()->current.value_or("");
    return make_update(
        begun.take(), profile, wait, [&](Change& change, Wait const& wait) -> Result<ValidationOutcome> {
            if (force) {
                updates_.restart();
            } else if (!updates_.admit()) {
                log_debug(LogCategory::Core, "Skipping config update due to debounce");
                return skipped(ValidationSkipReason::Debounced);
            }
            auto outcome = TRY(update(change, wait));
            TRY(outcome.is_valid() ? change.commit() : needs_.updater.mark_unused_profile(change, outcome));
            return outcome;
        });
}

std::shared_ptr<Changes::RunningUpdate const> Changes::begin_update(Text const& profile, Wait const& wait) {
    auto update = std::make_shared<RunningUpdate const>(profile, wait);
    std::lock_guard guard(mutex_);
    running_update_ = update;
    return update;
}

void Changes::call_off_update(Text const& profile) {
    std::unique_lock lock(mutex_);
    auto const running = running_update_.lock();
    if (!running || running->profile != profile) return;
    called_off_ = profile;
    lock.unlock();
    log_info(LogCategory::Core, "The core need not go over to the profile {} any more", profile);
    running->wait.stop();
}

}  // namespace tolmo
