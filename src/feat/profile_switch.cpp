#include "feat/profile_switch.h"

#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "config/profile_list.h"
#include "core/validate/notice.h"
#include "tracing-marlow/span.h"

namespace tolmo {

Result<ValidationOutcome> ProfileSwitch::patch_profiles_config(Wait const& wait,
                                                               ProfileSelection const& selection) {
    Span span("patch_profiles_config");
    if (selection.current) span.record("target", *selection.current);
    auto change = needs_.config.begin_update(wait);
    if (change) return switch_within(change.take(), selection.current, wait);
    if (!change.failure().find<UpdateUnderWay>()) return change.failure();
    log_info(LogCategory::Cmd, "当前正在切换配置，放弃请求");
    return ValidationOutcome(validation::Busy{});
}

Result<ValidationOutcome> ProfileSwitch::switch_profile(Wait const& wait, std::string_view uid) {
    return switch_within(TRY(needs_.config.begin_change(wait)), Text(uid), wait);
}

Result<ValidationOutcome> ProfileSwitch::switch_within(Change change, std::optional<Text> const& target,
                                                       Wait const& wait) {
    auto outcome =
        needs_.changes.make(std::move(change), wait, [&](Change& change) -> Result<ValidationOutcome> {
            // The configuration is built from the draft. The committed list changes only with the core.
            needs_.config.profiles.draft_mut([&](IProfiles& list) { list.set_current(target); });
            auto outcome = TRY(needs_.updater.update_core_to_usable_text(change, wait));
            if (!outcome.is_valid()) {
                TRY(needs_.updater.mark_unused_profile(change, outcome));
                return outcome;
            }
            TRY(commit_switch(change, target, wait));
            needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
            if (target) needs_.events.emit_tolmo_event<&TolmoEventPayloads::profile_changed>(target->str());
            return outcome;
        });
    if (outcome && outcome->is_valid()) return outcome;
    report_switch_failure(outcome, target);
    return outcome ? outcome
                   : ValidationOutcome::invalid(outcome.failure().full(), fault_of(outcome.failure()));
}

Result<> ProfileSwitch::commit_switch(Change& change, std::optional<Text> const& target, Wait const& wait) {
    TRY(edit_profiles(needs_.config, wait, [&](IProfiles& list) -> Result<bool> {
        list.set_current(target);
        return true;
    }));
    needs_.config.profiles.discard();  // not before: an update looks whether the profile may be in use
    return change.commit();
}

// The notice names the profile, since the one in use stays another.
void ProfileSwitch::report_switch_failure(Result<ValidationOutcome> const& outcome,
                                          std::optional<Text> const& target) {
    auto const problem = outcome ? outcome->failure() : outcome.failure();
    auto const why = problem.full();
    auto const uid = target.value_or("").str();
    auto const failure =
        blamed_on(uid, retold(saying(why, problem), "failed to switch to profile \"{}\": {}", uid, why));
    if (!outcome) {
        log_warn(LogCategory::Cmd, "更新过程发生错误: {}", failure.message());
        return needs_.events.post_notice(NoticeStatus::ConfigValidateBootError, failure);
    }
    auto named = *outcome;
    if (auto* invalid = std::get_if<validation::Invalid>(&named))
        *invalid = {invalid->kind, failure.message(), fault_of(failure)};
    log_warn(LogCategory::Cmd, "配置验证失败: {}", named.text());
    notify_validation_outcome(needs_.events, named, ProfileFileKind::Yaml, "运行时配置");
}

}  // namespace tolmo
