#include "core/manager/runtime_updater.h"

#include "brask-tolmo-logging/log.h"

namespace tolmo {

void EndConfigUpdate::operator()(RuntimeUpdater* updater) const {
    updater->is_updating_ = false;
    updater->needs_.on_end();
}

ConfigUpdateGuard RuntimeUpdater::try_begin_update() {
    return ConfigUpdateGuard(is_updating_.exchange(true) ? nullptr : this);
}

Result<ValidationOutcome> RuntimeUpdater::update_config(Wait const& wait) {
    return change([&] { return needs_.generator.generate_runtime_config(wait); }, wait);
}

Result<ValidationOutcome> RuntimeUpdater::update_config(IProfiles const& profiles, Wait const& wait) {
    return change([&] { return needs_.generator.build_runtime_config(profiles, wait); }, wait);
}

Result<> RuntimeUpdater::update_config_and_require_valid(Wait const& wait) {
    auto outcome = TRY(update_config(wait));
    if (!outcome.is_valid()) return fail("{}", outcome.text());
    return {};
}

Result<ValidationOutcome> RuntimeUpdater::edit_config(std::function<void(Mapping&)> const& edit,
                                                      Wait const& wait) {
    auto edit_draft = [&](IRuntime& draft) {
        if (draft.config) edit(*draft.config);
        return Result<>();
    };
    return change([&] { return needs_.config.runtime.draft_mut(edit_draft); }, wait);
}

Result<ValidationOutcome> RuntimeUpdater::change(std::function<Result<>()> const& prepare, Wait const& wait) {
    if (needs_.exiting) return ValidationOutcome(validation::Skipped{ValidationSkipReason::Exiting});
    auto guard = try_begin_update();
    if (!guard) {
        log_debug(LogCategory::Core, "Configuration update is already running");
        return ValidationOutcome(validation::Busy());
    }
    auto draft = TRY(begin_layer_transaction({&needs_.config.runtime}));
    if (auto prepared = prepare(); !prepared) return ValidationOutcome::invalid(prepared.failure().message());
    return apply_runtime_draft(guard, wait);
}

Result<ValidationOutcome> RuntimeUpdater::apply_runtime_draft(ConfigUpdateGuard const&, Wait const& wait) {
    auto const yaml = TRY(needs_.generator.render_runtime_yaml());
    auto outcome = TRY(needs_.validator.validate_runtime_config(*yaml, wait));
    if (!outcome.is_valid()) return outcome;
    TRY(needs_.apply_config_to_core(TRY(needs_.generator.write_runtime_file(*yaml)), wait));
    needs_.config.runtime.apply();
    return outcome;
}

}  // namespace tolmo
