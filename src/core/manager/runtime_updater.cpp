#include "core/manager/runtime_updater.h"

#include "brask-tolmo-logging/log.h"
#include "core/notify/page_events.h"
#include "core/runstate/run_state.h"
#include "core/selection/selected_nodes_replay.h"
#include "tracing-marlow/span.h"

namespace tolmo {

namespace {

constexpr auto debounce_time = std::chrono::milliseconds(300);

ValidationOutcome skipped(ValidationSkipReason reason) { return validation::Skipped{reason}; }

Result<> require_valid(ValidationOutcome const& outcome) {
    if (!outcome.is_valid()) return fail("{}", outcome.text());
    return {};
}

}  // namespace

// The guard

void EndConfigUpdate::operator()(RuntimeUpdater* updater) const {
    {
        std::lock_guard lock(updater->mutex_);
        updater->is_updating_ = false;
        updater->update_ended_.notify_all();
    }
    updater->needs_.on_end();
}

ConfigUpdateGuard RuntimeUpdater::try_begin_update() {
    std::lock_guard lock(mutex_);
    return ConfigUpdateGuard(std::exchange(is_updating_, true) ? nullptr : this);
}

Result<ConfigUpdateGuard> RuntimeUpdater::begin_update() {
    if (auto guard = try_begin_update()) return guard;
    return fail("configuration update is already running");
}

// The running update may need config_change_lock, so that isn't held while we wait for its end.
Result<ExclusiveUpdate> RuntimeUpdater::wait_for_exclusive_update(Wait const& wait) {
    for (;;) {
        {
            auto held = TRY(needs_.config.config_change_lock.lock(wait));
            if (auto guard = try_begin_update()) return ExclusiveUpdate{std::move(held), std::move(guard)};
        }
        std::unique_lock lock(mutex_);
        if (!wait_until(update_ended_, lock, wait, [&] { return !is_updating_; })) return wait.failure();
    }
}

// Whole updates

Result<ValidationOutcome> RuntimeUpdater::update_config_with_force(bool force, Wait const& wait) {
    return update_config_under(try_begin_update(), wait, force);
}

Result<ValidationOutcome> RuntimeUpdater::update_config_under(ConfigUpdateGuard const& guard,
                                                              Wait const& wait, bool force) {
    Span span("update_config_with_force");
    span.record("force", force);
    return try_update(guard, force, [&] { return needs_.generator.generate_runtime_config(wait); }, wait);
}

Result<> RuntimeUpdater::update_config_and_require_valid(Wait const& wait) {
    return require_valid(TRY(update_config(wait)));
}

Result<ValidationOutcome> RuntimeUpdater::edit_config(std::function<Result<>(IRuntime&)> const& edit,
                                                      Wait const& wait) {
    return try_update(try_begin_update(), true, [&] { return needs_.config.runtime.draft_mut(edit); }, wait);
}

Result<ValidationOutcome> RuntimeUpdater::try_update(ConfigUpdateGuard const& guard, bool force,
                                                     Prepare const& prepare, Wait const& wait) {
    if (needs_.exiting) return skipped(ValidationSkipReason::Exiting);
    if (!guard) {
        log_debug(LogCategory::Core, "Configuration update is already running");
        return ValidationOutcome(validation::Busy());
    }
    auto const now = Clock::now();
    if (!force && last_config_update_ && now - *last_config_update_ < debounce_time) {
        log_debug(LogCategory::Core, "Skipping config update due to debounce");
        return skipped(ValidationSkipReason::Debounced);
    }
    last_config_update_ = now;
    return apply_runtime_config(guard, prepare, wait);
}

Result<ProfilesUpdateResult> RuntimeUpdater::update_config_forced_with_profiles(IProfiles const& candidate,
                                                                                IProfiles const& previous,
                                                                                Wait const& wait) {
    Span span("update_config_forced_with_profiles");
    span.record("profile", candidate.current.value_or(""));
    if (needs_.exiting) return ProfilesUpdateResult(skipped(ValidationSkipReason::Exiting));
    auto guard = try_begin_update();
    if (!guard) return ProfilesUpdateResult(ValidationOutcome(validation::Busy()));
    last_config_update_ = Clock::now();

    auto const outcome = [&] {
        // The store still has the previous list, whose nodes don't belong in the new core.
        auto const skip = needs_.replay.skip_selected_nodes_activation();
        return regenerate_and_apply(guard, candidate, wait);
    }();
    if (outcome && !outcome->is_valid()) {
        span.record("outcome", "invalid");
        needs_.replay.activate_selected_nodes_with_timeout(wait);
        return ProfilesUpdateResult(*outcome);
    }
    auto const saved = outcome ? save_profiles(candidate) : outcome.failure();
    span.record("outcome", saved ? "committed" : outcome ? "save_rolled_back" : "rolled_back");
    if (saved) return ProfilesUpdateResult(std::move(guard));
    TRY(restore_previous_core_config(guard, previous, wait));
    return saved.failure();
}

Result<> RuntimeUpdater::restore_previous_core_config(ConfigUpdateGuard const& guard,
                                                      IProfiles const& previous, Wait const& wait) {
    auto const outcome = TRY(regenerate_and_apply(guard, previous, wait));
    if (!outcome.is_valid()) return fail("failed to restore previous Core configuration: {}", outcome.text());
    needs_.replay.activate_selected_nodes_with_timeout(wait);
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    return {};
}

// Their steps

Result<> RuntimeUpdater::update_within(ConfigUpdateGuard const& guard, Apply const& apply, Wait const& wait) {
    if (needs_.exiting) return fail("application is exiting");
    last_config_update_ = Clock::now();
    TRY(needs_.generator.generate_runtime_config(wait));
    return require_valid(TRY(render_validate_and_apply(guard, apply, wait)));
}

Result<ValidationOutcome> RuntimeUpdater::regenerate_and_apply(ConfigUpdateGuard const& guard,
                                                               IProfiles const& profiles, Wait const& wait) {
    return apply_runtime_config(
        guard, [&] { return needs_.generator.build_runtime_config(profiles, wait); }, wait);
}

Result<ValidationOutcome> RuntimeUpdater::apply_runtime_config(ConfigUpdateGuard const& guard,
                                                               Prepare const& prepare, Wait const& wait) {
    auto& runtime = needs_.config.runtime;
    auto const discard_unless_applied = TRY(begin_layer_transaction({&runtime}));
    if (auto prepared = prepare(); !prepared) return ValidationOutcome::invalid(prepared.failure().message());
    auto const before = runtime.data();
    auto outcome = render_validate_and_apply(guard, needs_.apply_config_to_core, wait);
    if (!outcome && runtime.data() != before) needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    return outcome;
}

Result<ValidationOutcome> RuntimeUpdater::render_validate_and_apply(ConfigUpdateGuard const&,
                                                                    Apply const& apply, Wait const& wait) {
    auto const yaml = TRY(needs_.generator.render_runtime_yaml());
    auto outcome = TRY(needs_.validator.validate_runtime_config(yaml, wait));
    if (!outcome.is_valid()) return outcome;
    auto const file = TRY(needs_.generator.write_runtime_file(*yaml));
    auto const before = needs_.run_state.readiness();
    auto const applied = apply(file, wait);
    auto const after = needs_.run_state.readiness();
    // It may also fail after a new core has started with the draft.
    if (applied || (after.is_ready() && after != before)) needs_.config.runtime.apply();
    TRY(applied);
    return outcome;
}

}  // namespace tolmo
