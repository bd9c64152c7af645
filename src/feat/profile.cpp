#include "feat/profile.h"

#include <unistd.h>

#include "base/folder.h"
#include "base/linked_file.h"
#include "base/random.h"
#include "base/replace_all.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/normalize.h"
#include "config/profile_list.h"
#include "core/backup/auto_backup.h"
#include "core/manager/changes.h"
#include "core/profile_timer.h"
#include "core/tray/tray.h"
#include "core/validate/notice.h"
#include "enhance/profile_files.h"
#include "enhance/runtime_generator.h"
#include "utils/dirs.h"

namespace tolmo {

Result<> Profiles::patch_profile(Wait const& wait, std::string const& uid, ProfilePatch const& patch) {
    if (patch.file) TRY(validate_profile_file_name(*patch.file));
    bool changes_schedule = false;
    TRY(edit_profiles(needs_.config, wait, [&](IProfiles& profiles) -> Result<bool> {
        if (auto const* item = profiles.edit_item(uid); item && patch.option) {
            auto const before = item->option.value_or(PrfOption());
            changes_schedule = before.update_interval != patch.option->update_interval ||
                               before.allow_auto_update != patch.option->allow_auto_update;
        }
        TRY(profiles.patch_item(uid, patch));
        return true;
    }));
    if (!changes_schedule) return {};
    log_info(LogCategory::Timer, "Timer update settings changed, refreshing timer...");
    needs_.timer.refresh();
    needs_.events.emit_tolmo_event<&TolmoEventPayloads::timer_updated>(uid);
    return {};
}

Result<> Profiles::reorder_profile(Wait const& wait, std::string const& active_uid,
                                   std::string const& over_uid) {
    auto moved = edit_profiles(needs_.config, wait, [&](IProfiles& profiles) -> Result<bool> {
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

Result<> Profiles::delete_profile(Wait const& wait, std::string const& uid) {
    auto const deletion = TRY(remove_item(uid, wait));
    if (auto const core = core_home_dir())
        if (auto const removed = remove_at_any_depth(*core / download_folder(uid)); !removed)
            log_failure(LogCategory::Config, removed.failure());
    needs_.tray.update_tooltip(wait);
    if (auto updated = needs_.tray.update_menu(wait); !updated)
        log_warn(LogCategory::Cmd, "异步更新托盘菜单失败: {}", updated.failure().full());
    needs_.timer.refresh();
    if (!deletion.was_current) return {};
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    if (auto current = needs_.config.profiles.data()->current)
        needs_.events.emit_tolmo_event<&TolmoEventPayloads::profile_changed>(current->str());
    return {};
}

Result<IProfiles::Deletion> Profiles::remove_item(std::string const& uid, Wait const& wait) {
    auto& config = needs_.config;
    auto change = TRY(config.begin_change(wait));
    auto remaining = *config.profiles.data();
    if (TRY(remaining.delete_item(uid)).was_current)
        return needs_.changes.make(std::move(change), wait,
                                   [&](Change& change) { return remove_current(change, uid, wait); });
    IProfiles::Deletion deletion{};
    TRY(edit_profiles(config, wait, [&](IProfiles& profiles) -> Result<bool> {
        deletion = TRY(profiles.delete_item(uid));
        return true;
    }));
    remove_profile_files(deletion.files);
    return deletion;
}

constexpr std::chrono::seconds longest_search(10);

// The core goes first: it may refuse to run with what is left. The first profile that it takes becomes the current one.
Result<IProfiles::Deletion> Profiles::remove_current(Change& change, std::string const& uid,
                                                     Wait const& wait) {
    auto& config = needs_.config;
    TRY(config.profiles.draft_mut([&](IProfiles& profiles) { return profiles.delete_item(uid); }));
    Wait const limit(wait, longest_search);
    auto const outcome = TRY(needs_.updater.update_core_to_usable_text(change, wait));
    for (bool is_usable = outcome.is_valid(); !is_usable;) {
        config.profiles.draft_mut([](IProfiles& profiles) { profiles.pass_over_current(); });
        if (!std::holds_alternative<validation::Invalid>(outcome) || !config.profiles.latest()->current ||
            limit.ended()) {
            notify_validation_outcome(needs_.events, outcome, ProfileFileKind::Yaml, "运行时配置");
            return to_command_failure("PROFILE_DELETE_FAILED", outcome);
        }
        is_usable = TRY(needs_.updater.update_core_to_usable_text(change, wait)).is_valid();
    }
    IProfiles::Deletion deletion{};
    TRY(edit_profiles(config, wait, [&](IProfiles& profiles) -> Result<bool> {
        deletion = TRY(profiles.delete_item(uid));
        profiles.set_current(config.profiles.latest()->current);
        return true;
    }));
    config.profiles.discard();  // not before: an update looks whether the profile may be in use
    TRY(change.commit());
    remove_profile_files(deletion.files);
    return deletion;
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

// Whether the text is laid over a profile, so that the core can't judge it alone.
bool is_fragment(PrfItem const& item) {
    static constexpr std::array types = {"merge", "rules", "proxies", "groups"};
    return std::ranges::any_of(types, [&](auto type) { return item.itype == type; });
}

bool is_profile(PrfItem const& item) { return item.itype == "remote" || item.itype == "local"; }

bool is_valid(Result<ValidationOutcome> const& outcome) { return outcome && outcome->is_valid(); }

// Logs why a content didn't pass, and tells the user if it was found invalid.
Result<ValidationOutcome> report_refusal(PageEvents& events, Check const& check,
                                         Result<ValidationOutcome> outcome) {
    if (!outcome) {
        log_error(LogCategory::Config, "[cmd配置save] {}: {}", check.failed, outcome.failure().full());
        return outcome;
    }
    log_warn(LogCategory::Config, "[cmd配置save] {}: {}", check.refused, outcome->text());
    notify_validation_outcome(events, *outcome, check.kind, check.label);
    return outcome;
}

// The page gets only the outermost text of a failure, and that has to say that the disk is full.
Result<> write_file(std::filesystem::path const& file, std::string_view content, SaveOptions options = {}) {
    if (auto saved = save_behind_link(file, content, options); !saved)
        return retold(saved.failure(), saved.failure().full());
    return {};
}

// Fails if an item's file no longer holds the text that the user opened.
Result<> require_unchanged(PrfItem const& item, std::filesystem::path const& file,
                           std::optional<std::string> const& opened) {
    if (!opened || *opened == (is_missing(file) ? "" : TRY(read_profile_file(item)))) return {};
    return CommandFailure{.code = "PROFILE_FILE_CHANGED",
                          .detail = "the file has changed since it was opened"};
}

}  // namespace

Result<ValidationOutcome> Profiles::save_profile_file(Wait const& wait, std::string const& uid,
                                                      std::optional<std::string> const& content,
                                                      std::optional<std::string> const& opened) {
    if (!content) return ValidationOutcome();
    auto outcome = replace_file(uid, *content, opened, wait);
    if (is_valid(outcome) && uid == "Merge") needs_.auto_backup.request_backup(AutoBackupReason::GlobalMerge);
    if (is_valid(outcome) && uid == "Script")
        needs_.auto_backup.request_backup(AutoBackupReason::GlobalScript);
    return outcome;
}

Result<ValidationOutcome> Profiles::replace_file(std::string const& uid, std::string_view content,
                                                 std::optional<std::string> const& opened, Wait const& wait) {
    auto const opened_list = needs_.config.profiles.data();  // holds the item
    auto const& item = *TRY(opened_list->get_item(uid));
    if (!item.file) return fail("file field is null");
    auto const file = TRY(profile_file_path(*item.file));
    TRY(require_unchanged(item, file, opened));
    // Before the change: this may take minutes, in which others can be made.
    auto outcome = check_copy(item, content, wait);
    if (!is_valid(outcome)) return report_refusal(needs_.events, file_check(item), std::move(outcome));

    auto change = TRY(needs_.config.begin_change(wait));
    auto const profiles = needs_.config.profiles.data();
    TRY(profiles->get_item(uid));  // it may be gone by now
    TRY(require_unchanged(item, file, opened));
    if (!profiles->is_current_or_companion(uid)) {
        TRY(write_file(file, content));
        return outcome;
    }
    log_info(LogCategory::Config, "[cmd配置save] 保存项影响当前运行时配置，开始统一应用");
    outcome = needs_.changes.make(std::move(change), wait, [&](Change& change) {
        return apply_file(change, item, file, content, wait);
    });
    if (!is_valid(outcome)) return report_refusal(needs_.events, runtime_check, std::move(outcome));
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    return outcome;
}

Result<ValidationOutcome> Profiles::apply_file(Change& change, PrfItem const& item,
                                               std::filesystem::path const& file, std::string_view content,
                                               Wait const& wait) {
    std::optional<std::string> previous;
    if (!is_missing(file)) previous = TRY(read_profile_file(item));
    TRY(write_file(file, content));
    auto const outcome = apply_to_core(change, item, wait);
    if (is_valid(outcome))
        TRY(change.commit());
    else if (read_profile_file(item).value_or("") == content)  // else a refresh has stored a newer one
        TRY(previous ? write_file(file, *previous) : remove_file_if_exists(file));
    return outcome;
}

// What is laid over a profile counts for the text of it that is in use, if the core refuses the newest one.
Result<ValidationOutcome> Profiles::apply_to_core(Change const& change, PrfItem const& item,
                                                  Wait const& wait) const {
    if (is_profile(item)) return needs_.updater.update_core(change, wait);
    auto const followed = needs_.updater.follow_settings(change, wait);
    if (followed) return ValidationOutcome();
    return ValidationOutcome::invalid(followed.failure().full(), fault_of(followed.failure()));
}

Result<ValidationOutcome> Profiles::check_profile_text(Wait const& wait, std::string const& content) const {
    // Without the edit layers that it will get, which are still empty.
    PrfOption const no_layers{.merge = "", .script = "", .rule_edits = "", .proxies = "", .groups = ""};
    return check_copy({.itype = "local", .file = "profile.yaml", .option = no_layers}, content, wait);
}

// The check may take minutes, and a crash meanwhile must not leave an unchecked text in the item's file. The
// copy keeps the extension, by which the kind of check is chosen; messages name the item's file instead.
Result<ValidationOutcome> Profiles::check_copy(PrfItem const& item, std::string_view content,
                                               Wait const& wait) const {
    if (auto const usable = check_chain_item(item.itype.value_or(""), content); !usable)
        return ValidationOutcome::invalid_yaml(usable.failure());
    auto const file = TRY(profile_file_path(*item.file));
    auto const name =
        fmt::format("check.tmp-{}-{}{}", getpid(), random_text(21, "0123456789"), shown(file.extension()));
    auto const copy = file.parent_path() / name;
    auto const renamed = [&](std::string text) { return replace_all(std::move(text), name, *item.file); };
    if (auto written = write_file(copy, content, {.lasting = false}); !written)
        return retold(written.failure(), renamed(written.failure().message()));
    auto outcome = needs_.validator.validate_profile_file(copy, is_fragment(item), wait);
    // What the core refuses of the text alone may be left out, or mended by what is laid over it.
    auto copied = item;
    copied.file = name;
    if (outcome && !outcome->is_valid() && is_profile(item) && would_run(std::move(copied), wait))
        outcome = ValidationOutcome();
    (void)remove_file_if_exists(copy);

    if (!outcome) return retold(outcome.failure(), renamed(outcome.failure().full()));
    if (auto* invalid = std::get_if<validation::Invalid>(&*outcome))
        invalid->message = renamed(invalid->message);
    return outcome;
}

bool Profiles::would_run(PrfItem item, Wait const& wait) const {
    auto profiles = *needs_.config.profiles.data();
    if (!item.uid) item.uid = "check";
    profiles.current = item.uid;
    if (auto* listed = profiles.edit_item(*item.uid))
        *listed = std::move(item);
    else
        profiles.push_item(std::move(item));
    auto const yaml = needs_.generator.preview(profiles, wait);
    return yaml && is_valid(needs_.validator.check_aside(*yaml, wait));
}

}  // namespace tolmo
