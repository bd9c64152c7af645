/*
 * Before a core starts, the current profile is checked, and if it can't be used, a fallback
 * configuration is prepared and the reason kept. That reason lives in two places: the committed
 * runtime configuration has the problem, and fallback_, under the mutex, has the notice for the
 * page. A notice is posted only while the two agree. If the core refuses the profile later, the
 * configuration is built again, and either a usable one is committed or just the reason is
 * replaced.
 */
#include "core/manager/usable_runtime.h"

#include "brask-tolmo-logging/log.h"
#include "core/runstate/run_state.h"

namespace tolmo {

Result<> UsableRuntime::prepare(Change& change, Wait const& wait) {
    auto const prepared = prepare_or_fail(change, wait);
    if (!prepared) needs_.run_state.record_start_failure(prepared.failure());
    return prepared;
}

Result<> UsableRuntime::prepare_or_fail(Change& change, Wait const& wait) {
    auto notice = try_profile(change, wait);
    // This has to come before the fallback: a check that was cut short also gives a notice, and a
    // sound profile would be dropped for it.
    if (wait.ended()) return wait.failure();
    if (notice) TRY(needs_.updater.prepare_fallback(change, notice->problem, wait));
    TRY(change.commit());
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    {
        std::lock_guard guard(mutex_);
        // A usable profile gives no notice, so this also clears the one from an earlier start.
        fallback_ = std::move(notice);
    }
    // Outside the block above, because tell_of_fallback() locks the same mutex, which can't be
    // locked twice by one thread.
    tell_of_fallback();
    return {};
}

void UsableRuntime::tell_of_fallback() {
    auto const problem = needs_.config.runtime.data()->profile_problem;
    std::lock_guard guard(mutex_);
    if (fallback_ && problem && problem->reason == fallback_->problem.reason)  // not that of a later profile
        needs_.events.post_notice(fallback_->status, fallback_->message, fallback_->problem.fault);
}

bool UsableRuntime::awaits_check_of_profile() const {
    auto const& problem = needs_.config.runtime.data()->profile_problem;
    return problem && problem->fault && problem->fault->kind == FaultKind::Timeout;
}

Result<> UsableRuntime::follow_late_refusal(Change& change, std::string_view refused,
                                            ProfileProblem const& problem, Wait const& wait) {
    auto const built = needs_.generator.generate_runtime_config(wait);
    auto const yaml = needs_.generator.render_runtime_yaml();
    // If the configuration can't be built or rendered now, there is nothing newer to try, so it is
    // treated like the refused text.
    bool const is_same = !built || !yaml || **yaml == refused;
    if (is_same ? TRY(needs_.updater.update_core_after_refusal(change, problem, wait))
                : TRY(needs_.updater.update_core_to_usable_text(change, wait)).is_valid())
        return change.commit();
    // The drafts of the failed attempt must go first, as set_fallback_problem() commits the same
    // change and would store them too.
    change.discard();
    set_fallback_problem(change, problem);
    return {};
}

void UsableRuntime::set_fallback_problem(Change& change, ProfileProblem problem) {
    needs_.config.runtime.draft_mut([&](IRuntime& runtime) {
        // Without a problem the profile is in use by now, and a late refusal must not mark it as
        // unused.
        if (!runtime.profile_problem) return;
        // The new reason replaces the old one, but that an update was refused stays known.
        if (runtime.profile_problem->kind == ProfileProblemKind::UpdateRefused)
            problem.kind = ProfileProblemKind::UpdateRefused;
        runtime.profile_problem = problem;
    });
    if (auto committed = change.commit(); !committed) log_failure(LogCategory::Config, committed.failure());
    {
        std::lock_guard guard(mutex_);
        // The status stays and the message becomes the new reason. The reason must equal the
        // committed one, or tell_of_fallback() stays silent.
        if (fallback_) *fallback_ = {fallback_->status, problem.reason, problem};
    }
    tell_of_fallback();
}

std::optional<UsableRuntime::Notice> UsableRuntime::try_profile(Change const& change, Wait const& wait) {
    constexpr auto category = LogCategory::Config;
    auto const outcome = needs_.updater.prepare_core_config(change, wait);
    if (!outcome) {
        // Here the check itself failed and says nothing about the profile. The message stays
        // empty; the reason and fault are in the problem, and a fault of kind Timeout is what
        // awaits_check_of_profile() looks for.
        log_warn(category, "验证过程执行失败: {}", outcome.failure().full());
        ProfileProblem problem{.reason = outcome.failure().full(), .fault = fault_of(outcome.failure())};
        return Notice{NoticeStatus::ConfigValidateProcessTerminated, "", std::move(problem)};
    }
    if (!outcome->is_valid()) {
        log_warn(category, "[首次启动] 配置验证未通过，使用默认最小配置启动: {}", outcome->text());
        return Notice{NoticeStatus::ConfigValidateBootError, outcome->text(), why_unused(*outcome)};
    }
    log_debug(category, "配置验证成功");
    return std::nullopt;
}

}  // namespace tolmo
