#include "feat/profile.h"

#include "base/files.h"
#include "brask-tolmo-logging/log.h"
#include "config/profile_items.h"
#include "config/profile_list.h"
#include "core/validate/notice.h"
#include "data/json.h"
#include "utils/dirs.h"

namespace tolmo {

Result<> create_profile(Config& config, Wait const& wait, ProfileCreate const& form,
                        std::optional<std::string> const& content) {
    if (!form.itype) return fail("type should not be null");
    if (form.itype != "local") return fail("invalid profile item type \"{}\"", *form.itype);
    TRY(edit_profiles(config, wait, [&](IProfiles& profiles) -> Result<bool> {
        auto profile = new_local_profile(form, content);
        add_companions(profiles, *profile.option);
        profiles.push_item(std::move(profile));
        return false;
    }));
    // The profile is there by now, so it is worth saying why only its list isn't.
    if (auto saved = save_committed_profiles(config, wait); !saved) return fail("{}", saved.failure().full());
    return {};
}

Result<> patch_profile(Config& config, SelectedNodesActivator& activator, Wait const& wait,
                       std::string const& uid, ProfilePatch const& patch) {
    if (patch.file) TRY(validate_profile_file_name(*patch.file));
    TRY(edit_profiles(config, wait, [&](IProfiles& profiles) -> Result<bool> {
        TRY(profiles.patch_item(uid, patch));
        return true;
    }));
    if (patch.selected) activator.withdraw();  // it would put the former nodes back
    return {};
}

Result<> reorder_profile(Config& config, Wait const& wait, std::string const& active_uid,
                         std::string const& over_uid) {
    auto moved = edit_profiles(config, wait, [&](IProfiles& profiles) -> Result<bool> {
        return profiles.reorder(active_uid, over_uid);
    });
    if (!moved) {
        log_error(LogCategory::Cmd, "重新排序配置文件失败: {} -> {}: {}", active_uid, over_uid,
                  moved.failure().full());
        return moved.failure();
    }
    log_info(LogCategory::Cmd, "重新排序配置文件: {} -> {}", active_uid, over_uid);
    return {};
}

// Deleting

namespace {

// The core goes first, if it is concerned: it may refuse to run with what is left.
Result<IProfiles::Deletion> remove_item(Config& config, RuntimeUpdater& updater, PageEvents& events,
                                        Wait const& wait, std::string const& uid) {
    IProfiles::Deletion deletion{};
    Result<ValidationOutcome> outcome = ValidationOutcome();
    auto removed = edit_profiles(config, wait, [&](IProfiles& profiles) -> Result<bool> {
        deletion = TRY(profiles.delete_item(uid));
        if (deletion.was_current) outcome = updater.update_config(profiles, wait);
        if (!outcome) return outcome.failure();
        if (!outcome->is_valid()) return fail("{}", outcome->text());
        return true;
    });
    if (removed) return deletion;
    if (outcome && !outcome->is_valid())
        notify_validation_outcome(events, *outcome, ProfileFileKind::Yaml, "运行时配置");
    else if (deletion.was_current)  // the core may run without the profile already
        TRY(updater.update_config_and_require_valid(wait).context(
            "failed to restore previous Core configuration"));
    return removed.failure();
}

}  // namespace

Result<> delete_profile(Config& config, RuntimeUpdater& updater, SelectedNodesActivator& activator,
                        PageEvents& events, Wait const& wait, std::string const& uid) {
    auto const changing = TRY(config.profile_change_lock.lock(wait));
    auto const deletion = TRY(remove_item(config, updater, events, wait, uid));
    remove_profile_files(deletion.files);
    if (!deletion.was_current) return {};
    activator.submit({});
    events.announce_refresh(TolmoEvent::RefreshBrask);
    if (auto current = config.profiles.data()->current)
        events.emit_tolmo_event(TolmoEvent::ProfileChanged, write_json(*current));
    return {};
}

// Saving an item's file

namespace {

// What a new content has to pass, and the words for it in the log.
struct Check {
    ProfileFileKind kind;
    std::string_view label, failed, refused;
};

constexpr Check runtime_check{ProfileFileKind::Yaml, "运行时配置", "运行时配置应用错误",
                              "运行时配置应用失败"};

Check file_check(PrfItem const& item) {
    constexpr std::string_view failed = "验证过程发生错误", refused = "文件验证失败";
    if (item.itype == "script" || item.file->view().ends_with(".js"))
        return {ProfileFileKind::Script, "脚本文件", failed, refused};
    if (item.itype == "merge") return {ProfileFileKind::Merge, "合并配置文件", failed, refused};
    return {ProfileFileKind::Yaml, "YAML配置文件", failed, refused};
}

bool is_valid(Result<ValidationOutcome> const& outcome) { return outcome && outcome->is_valid(); }

}  // namespace

Result<ValidationOutcome> save_profile_file(Config& config, Validator& validator, RuntimeUpdater& updater,
                                            PageEvents& events, Wait const& wait, std::string const& uid,
                                            std::optional<std::string> const& content) {
    if (!content) return ValidationOutcome();
    auto profiles = config.profiles.latest();
    auto const& item = *TRY(profiles->get_item(uid));
    if (!item.file) return fail("file field is null");
    auto file = TRY(profile_file_path(*item.file));
    std::optional<std::string> previous;
    if (!is_missing(file)) previous = TRY(read_profile_file(item));

    TRY(save_file_atomically(file, *content));
    auto check = file_check(item);
    auto outcome = validator.validate_profile_file(file, item.itype == "merge", wait);
    if (is_valid(outcome) && profiles->is_current_or_companion(uid)) {
        log_info(LogCategory::Config, "[cmd配置save] 保存项影响当前运行时配置，开始统一应用");
        check = runtime_check;
        outcome = updater.update_config(wait);
        if (is_valid(outcome)) events.announce_refresh(TolmoEvent::RefreshBrask);
    }
    if (is_valid(outcome)) return outcome;

    if (!outcome)
        log_error(LogCategory::Config, "[cmd配置save] {}: {}", check.failed, outcome.failure().full());
    else
        log_warn(LogCategory::Config, "[cmd配置save] {}: {}", check.refused, outcome->text());
    TRY(previous ? save_file_atomically(file, *previous) : remove_file_if_exists(file));
    if (outcome) notify_validation_outcome(events, *outcome, check.kind, check.label);
    return outcome;
}

}  // namespace tolmo
