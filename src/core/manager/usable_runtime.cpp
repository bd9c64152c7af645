#include "core/manager/usable_runtime.h"

#include "brask-tolmo-logging/log.h"
#include "core/runstate/run_state.h"

namespace tolmo {

Result<> UsableRuntime::prepare(Change& change, Wait const& wait) {
    auto const prepared = prepare_or_fail(change, wait);
    if (!prepared) needs_.run_state.record_core_failure(core_failure::StartFailed{prepared.failure().full()});
    return prepared;
}

Result<> UsableRuntime::prepare_or_fail(Change& change, Wait const& wait) {
    auto notice = try_profile(change, wait);
    if (wait.ended()) return wait.failure();
    if (notice) TRY(needs_.updater.prepare_fallback(change, notice->problem, wait));
    TRY(change.commit());
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    {
        std::lock_guard guard(mutex_);
        fallback_ = std::move(notice);
    }
    tell_of_fallback();
    return {};
}

void UsableRuntime::tell_of_fallback() {
    std::lock_guard guard(mutex_);
    if (fallback_ && needs_.config.runtime.data()->profile_problem)
        needs_.events.post_notice(fallback_->status, fallback_->message);
}

void UsableRuntime::set_fallback_reason(Change& change, std::string const& reason) {
    needs_.config.runtime.draft_mut([&](IRuntime& runtime) {
        if (runtime.profile_problem) runtime.profile_problem = {reason};
    });
    if (auto committed = change.commit(); !committed) log_failure(LogCategory::Config, committed.failure());
    {
        std::lock_guard guard(mutex_);
        if (fallback_) fallback_->message = reason;
    }
    tell_of_fallback();
}

std::optional<UsableRuntime::Notice> UsableRuntime::try_profile(Change const& change, Wait const& wait) {
    constexpr auto category = LogCategory::Config;
    auto const outcome = needs_.updater.prepare_core_config(change, wait);
    if (!outcome) {
        log_warn(category, "验证过程执行失败: {}", outcome.failure().full());
        return Notice{NoticeStatus::ConfigValidateProcessTerminated, "", {outcome.failure().full()}};
    }
    if (!outcome->is_valid()) {
        log_warn(category, "[首次启动] 配置验证未通过，使用默认最小配置启动: {}", outcome->text());
        auto const* invalid = std::get_if<validation::Invalid>(&*outcome);
        bool const goes_on = invalid && invalid->kind == ValidationErrorKind::Timeout;
        return Notice{
            NoticeStatus::ConfigValidateBootError,
            outcome->text(),
            {outcome->text(), goes_on ? ProfileProblemKind::BeingChecked : ProfileProblemKind::Refused}};
    }
    log_debug(category, "配置验证成功");
    return std::nullopt;
}

}  // namespace tolmo
