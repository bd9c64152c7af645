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
    auto guard = needs_.updater.try_begin_update();
    // The configuration is built from the draft. The committed list changes only with the core.
    auto& profiles = needs_.config.profiles;
    if (guard) profiles.draft_mut([&](IProfiles& list) { list.set_current(target); });
    auto outcome = needs_.updater.update_config_under(guard, wait);
    profiles.discard();

    if (outcome && outcome->is_valid()) {
        TRY(commit_switch(std::move(guard), target, wait));
        return outcome;
    }
    guard.reset();
    report_switch_failure(outcome, wait);
    return outcome ? outcome : ValidationOutcome::invalid(outcome.failure().message());
}

Result<> ProfileSwitch::commit_switch(ConfigUpdateGuard guard, std::optional<Text> const& target,
                                      Wait const& wait) {
    auto& [config, updater, activator, events, core] = needs_;
    TRY(edit_profiles(config, wait, [&](IProfiles& list) -> Result<bool> {
        list.set_current(target);
        return false;
    }));
    guard.reset();  // an earlier update would have taken the core back to the previous profile
    activator.submit({});
    // A reload leaves open connections alone, and they go on through the previous profile's nodes.
    if (config.settings.data()->auto_close_connection.value_or(false))
        if (auto closed = core.close_all_connections(wait); !closed)
            log_warn(LogCategory::Core, "Failed to close connections after switching the profile: {}",
                     closed.failure().message());
    if (auto saved = save_committed_profiles(config, wait); !saved)
        log_warn(LogCategory::Cmd, "异步保存配置文件失败: {}", saved.failure().full());
    events.announce_refresh(TolmoEvent::RefreshBrask);
    if (target) events.emit_tolmo_event<&TolmoEventPayloads::profile_changed>(target->str());
    return {};
}

void ProfileSwitch::report_switch_failure(Result<ValidationOutcome> const& outcome, Wait const& wait) {
    if (outcome)
        log_warn(LogCategory::Cmd, "配置验证失败: {}", outcome->text());
    else
        log_warn(LogCategory::Cmd, "更新过程发生错误: {}", outcome.failure().full());
    restore_previous_profile(wait);
    if (!outcome)
        needs_.events.post_notice(NoticeStatus::ConfigValidateBootError, outcome.failure().message());
    else if (!std::holds_alternative<validation::Busy>(*outcome))
        notify_validation_outcome(needs_.events, *outcome, ProfileFileKind::Yaml, "运行时配置");
}

// The committed list has named it all along. The file may lag behind, after a switch that couldn't be saved.
void ProfileSwitch::restore_previous_profile(Wait const& wait) {
    auto const previous = needs_.config.profiles.data()->current;
    if (!previous) return;
    log_info(LogCategory::Cmd, "尝试恢复到之前的配置: {}", *previous);
    if (auto saved = save_committed_profiles(needs_.config, wait); !saved)
        log_warn(LogCategory::Cmd, "异步保存恢复配置文件失败: {}", saved.failure().full());
}

}  // namespace tolmo
