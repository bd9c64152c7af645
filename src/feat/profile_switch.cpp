#include "feat/profile_switch.h"

#include "brask-tolmo-logging/log.h"
#include "config/profile_list.h"
#include "core/validate/notice.h"
#include "tracing-marlow/span.h"

namespace tolmo {

Result<ValidationOutcome> ProfileSwitch::patch_profiles_config(Wait const& wait,
                                                               ProfileSelection const& selection) {
    Span span("patch_profiles_config");
    if (selection.current) span.record("target", *selection.current);
    if (auto only_one = switching_.try_lock()) return switch_to(selection.current, wait);
    log_info(LogCategory::Cmd, "当前正在切换配置，放弃请求");
    return ValidationOutcome(validation::Busy{});
}

Result<ValidationOutcome> ProfileSwitch::switch_to(std::optional<Text> const& target, Wait const& wait) {
    auto const changing = TRY(needs_.config.profile_change_lock.lock(wait));
    // The configuration is built from the draft. The committed list changes only with the core.
    auto& profiles = needs_.config.profiles;
    profiles.draft_mut([&](IProfiles& list) { list.set_current(target); });
    auto outcome = needs_.updater.update_config(wait);
    profiles.discard();

    if (outcome && outcome->is_valid()) {
        TRY(commit_switch(target, wait));
        return outcome;
    }
    report_switch_failure(outcome);
    return outcome ? outcome : ValidationOutcome::invalid(outcome.failure().message());
}

Result<> ProfileSwitch::commit_switch(std::optional<Text> const& target, Wait const& wait) {
    auto& [config, updater, activator, events] = needs_;
    TRY(edit_profiles(config, wait, [&](IProfiles& list) -> Result<bool> {
        list.set_current(target);
        return false;
    }));
    activator.submit({});
    if (auto saved = save_committed_profiles(config, wait); !saved)
        log_warn(LogCategory::Cmd, "异步保存配置文件失败: {}", saved.failure().full());
    events.announce_refresh(TolmoEvent::RefreshBrask);
    if (target) events.emit_tolmo_event<&TolmoEventPayloads::profile_changed>(target->str());
    return {};
}

void ProfileSwitch::report_switch_failure(Result<ValidationOutcome> const& outcome) {
    if (!outcome) {
        auto const& problem = outcome.failure().message();
        log_warn(LogCategory::Cmd, "更新过程发生错误: {}", outcome.failure().full());
        needs_.events.post_notice(NoticeStatus::ConfigValidateBootError, problem);
        return;
    }
    log_warn(LogCategory::Cmd, "配置验证失败: {}", outcome->text());
    if (!std::holds_alternative<validation::Busy>(*outcome))
        notify_validation_outcome(needs_.events, *outcome, ProfileFileKind::Yaml, "运行时配置");
}

}  // namespace tolmo
