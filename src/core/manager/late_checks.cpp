/*
 * Does two slow checks while the core is already in use: the rest of a configuration's validation,
 * and a look for proxy groups that the core hangs over. Both work outside a change, then begin one
 * and test whether what they judged is still in use. A refusal leads through changes.make() to
 * another configuration from usable_runtime.
 */
#include "core/manager/late_checks.h"

#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/retry.h"
#include "core/manager/changes.h"
#include "core/manager/usable_runtime.h"
#include "corelink/mihomo.h"
#include "data/content.h"

namespace tolmo {

LateChecks::LateChecks(Needs needs)
    : needs_(needs),
      tasks_(needs.pool),
      groups_("silent-groups", std::bind_front(&LateChecks::refuse_hanging_groups, this),
              [] { log_error(LogCategory::Core, "the look at the core's groups panicked"); }) {}

void LateChecks::finish(std::shared_ptr<std::string const> yaml) {
    // Noted now, because the user may choose another profile while the check runs.
    auto const profile = needs_.config.profiles.latest()->current;
    tasks_.run([this, yaml, profile](Wait const& wait) {
        finish_late_check(*yaml, profile.value_or("").str(), wait);
    });
}

void LateChecks::finish_late_check(std::string const& yaml, std::string const& profile, Wait const& wait) {
    auto const& [config, validator, core, updater, usable_runtime, changes, events, pool, has_started] =
        needs_;
    // The check runs beside the program's start, but its result waits until that is over, looking
    // every 100 ms. Being called off ends this waiting as well.
    auto outcome = validator.finish_late_check(yaml, wait);
    while (!has_started && sleep_for(std::chrono::milliseconds(100), wait)) continue;
    auto change = config.begin_change(wait);
    if (!change) return;
    // If the user has gone from profile A to B meanwhile, the result for A must not touch the
    // configuration of B. A refusal of A is then only reported.
    bool const is_awaited =
        config.profiles.data()->current == profile && usable_runtime.awaits_check_of_profile();
    // A function, not a value, since outcome is replaced below and must be judged again.
    auto const is_refused = [&] { return outcome && std::holds_alternative<validation::Invalid>(*outcome); };
    if (is_awaited && is_refused()) {
        ProfileProblem const problem{.reason = outcome->text(), .fault = outcome->fault()};
        auto const followed = changes.make(change.take(), wait, [&](Change& change) {
            return usable_runtime.follow_late_refusal(change, yaml, problem, wait);
        });
        // Announced before the result is looked at, so the window is refreshed after a failure
        // too.
        events.announce_refresh(TolmoEvent::RefreshBrask);
        if (!followed) log_failure(LogCategory::Config, followed.failure());
        return;
    }
    if (is_awaited && outcome) {
        // Now that the check is through, the update is made again, and its outcome takes the place
        // of the check's.
        outcome = changes.update_config_after(change.take(), wait);
        events.announce_refresh(TolmoEvent::RefreshBrask);
    }
    if (!outcome) return log_failure(LogCategory::Config, outcome.failure());
    // A configuration that is still being checked isn't refused for good, so it gives no notice.
    if (is_refused() && why_unused(*outcome).kind != ProfileProblemKind::BeingChecked)
        events.post_notice(NoticeStatus::ConfigValidateError, blamed_on(profile, outcome->failure()));
}

// On a busy machine, the core can take long to tell of many groups. So each is asked about by itself.
bool LateChecks::core_hangs_over_a_group(Mapping const& runtime, Wait const& wait) const {
    // A group counts as hanging if the core stays silent about it after four attempts but still
    // tells its version. If the version fails too, the whole core is silent, and no group is
    // blamed. Other faults don't count.
    return std::ranges::any_of(list_in(runtime["proxy-groups"]), [&](Value const& group) {
        auto const name = core_name_of(group).value_or("");
        auto const ask = [&](Attempt&) { return needs_.core.get_group_by_name(name, wait); };
        auto const answer = retry({.attempts = 4}, wait, ask);
        auto const fault = answer ? std::nullopt : fault_of(answer.failure());
        return fault && fault->kind == FaultKind::CoreSilent && needs_.core.get_version(wait);
    });
}

void LateChecks::refuse_hanging_groups(Wait const& wait) {
    auto const& config = needs_.config;
    auto const runtime = config.runtime.data();
    if (!runtime->config || !core_hangs_over_a_group(*runtime->config, wait)) return;
    auto change = needs_.config.begin_change(wait);
    // Asking about all groups can take long. If another configuration has been committed since,
    // the finding no longer applies to it.
    if (!change || config.runtime.data() != runtime) return;
    log_warn(LogCategory::Core, "the core hangs over the groups of its configuration, which is refused");
    // The groups are refused before prepare() runs, within the same change, so that it can take
    // the refusal into account.
    auto const replaced = needs_.changes.make(change.take(), wait, [&](Change& change) {
        needs_.updater.refuse_groups(change);
        return needs_.usable_runtime.prepare(change, wait);
    });
    if (!replaced) log_failure(LogCategory::Core, replaced.failure());
}

}  // namespace tolmo
