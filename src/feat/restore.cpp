#include "feat/restore.h"

#include "base/folder_tree.h"
#include "brask-tolmo-logging/log.h"
#include "core/backup/auto_backup.h"
#include "core/backup/staged_archive.h"
#include "core/manager/core_manager.h"
#include "core/notify/page_events.h"
#include "core/profile_timer.h"
#include "feat/backup.h"
#include "feat/config_patch.h"
#include "feat/mixed_port_fallback.h"
#include "ipc/system_proxy_error.h"
#include "tracing-marlow/span.h"
#include "utils/dirs.h"
#include "utils/yaml_file.h"

namespace tolmo {

namespace {

// Logs a failed step, and passes the failure on only if it has left the proxy setting half-written.
Result<> tolerate(Result<> const& step, std::string_view what) {
    if (step) return {};
    log_error(LogCategory::Backup, "{}: {}", what, step.failure().full());
    return step.failure().find<SystemProxyPartlyApplied>() ? step : Result<>();
}

// The start-up script runs unasked, and an archive may come from a server that the user doesn't control. So it
// may name only a file that is on this machine already, in a place where neither it nor its profiles can write.
Result<bool> may_become_startup_script(std::filesystem::path const& script) {
    std::error_code unknown;
    return script.empty() ||
           (script.is_absolute() && is_regular_file(script, unknown) &&
            !resolves_into(script, TRY(app_home_dir())) && !resolves_into(script, TRY(app_profiles_dir())));
}

template <class T>
void commit(Draft<T>& layer, T value) {
    layer.replace_draft(std::move(value));
    layer.apply();
}

}  // namespace

Result<> BackupRestore::restore_local_backup(Wait const& wait, std::string const& filename) {
    Span span("restore_local_backup");
    span.record("filename", filename);
    return restore_backup_archive(TRY(find_local_backup(filename)), wait);
}

Result<> BackupRestore::restore_backup_archive(std::filesystem::path const& archive, Wait const& wait) {
    auto const staged = TRY(StagedArchive::unpack(archive, wait));
    auto const profiles = TRY(needs_.config.profile_change_lock.lock(wait));
    // Kept until the settings have had their effects: a change in between would be overwritten by them.
    auto exclusive = TRY(needs_.updater.wait_for_exclusive_update(wait));
    auto const restored = TRY(apply_restored_files(profiles, exclusive.held, staged, wait));
    // The first effect of these settings gives the core the restored profiles, and commits the runtime layer.
    auto const running = needs_.config.runtime.data();
    needs_.port_fallback.choose_free_mixed_port(exclusive, wait);
    TRY(tolerate(needs_.patcher.patch_tolmo(std::move(exclusive), restored, wait, /*not_save=*/true),
                 "Failed to apply restored tolmo config"));
    if (needs_.config.runtime.data() == running)
        TRY(update_core(wait).context("the backup's files are restored, but the core doesn't run with them"));
    needs_.port_fallback.announce_mixed_port_fallback();
    return {};
}

// For restored settings that don't concern the core, or whose effect on it has failed.
Result<> BackupRestore::update_core(Wait const& wait) {
    auto const exclusive = TRY(needs_.updater.wait_for_exclusive_update(wait));
    TRY(needs_.updater.update_within(exclusive.guard, wait));
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    return {};
}

// Returns the restored settings.
Result<ITolmo> BackupRestore::apply_restored_files(ProfileChangeLock::Held const&,
                                                   ConfigChangeLock::Held const& change,
                                                   StagedArchive const& staged, Wait const& wait) {
    auto restored = TRY(replace_store(change, staged, wait));
    needs_.timer.refresh();
    needs_.auto_backup.update_settings(AutoBackupSettings::from(*needs_.config.settings.data()));
    if (restored.enable_system_proxy != true)
        TRY(tolerate(needs_.core_manager.apply_proxy_settings(wait, FailedOperation::SystemProxyRestore),
                     "Failed to turn the system proxy off"));
    return restored;
}

Result<ITolmo> BackupRestore::replace_store(ConfigChangeLock::Held const&, StagedArchive const& staged,
                                            Wait const& wait) {
    auto& config = needs_.config;
    // Small edits of the list take only this lock, and would save the old list over the restored one.
    auto const edits = TRY(config.profiles.acquire_draft_edit_lock(wait));
    auto restored = staged.settings() ? *staged.settings() : TRY(read_yaml<ITolmo>(TRY(tolmo_config_path())));
    auto const ours = config.settings.data();
    restored.webdav_url = ours->webdav_url;
    restored.webdav_username = ours->webdav_username;
    restored.webdav_password = ours->webdav_password;
    if (auto const& script = restored.startup_script;
        script && script != ours->startup_script && !TRY(may_become_startup_script(script->str()))) {
        log_warn(LogCategory::Backup, "The archive's start-up script {:?} is not taken over", script->view());
        restored.startup_script = ours->startup_script;
    }

    TRY(staged.put_in_place(ours->startup_script.value_or("").str()));
    auto const port_before = config.core_config.data()->mixed_port();
    commit(config.core_config, load_core_config(needs_.post_notice));
    // The port that stood in for a taken one must not hide another.
    if (config.core_config.data()->mixed_port() != port_before) config.runtime_mixed_port_override = 0;
    commit(config.profiles, load_profiles());
    auto settings = *ours;  // what the backup leaves unset stays, in the file as in the store
    merge(settings, restored);
    settings.profile_dns_settings = restored.profile_dns_settings;  // no patch copies these
    TRY(save_settings(settings));
    commit(config.settings, std::move(settings));
    return restored;
}

}  // namespace tolmo
