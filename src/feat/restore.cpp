#include "feat/restore.h"

#include <fmt/ranges.h>

#include "brask-tolmo-logging/log.h"
#include "config/profile_list.h"
#include "core/backup/staged_archive.h"
#include "core/manager/changes.h"
#include "core/manager/mixed_port_fallback.h"
#include "core/manager/reconciler.h"
#include "core/manager/usable_runtime.h"
#include "core/notify/page_events.h"
#include "core/profile_timer.h"
#include "core/selection/chosen_nodes.h"
#include "feat/backup.h"
#include "feat/config_patcher.h"
#include "ipc/system_proxy_error.h"
#include "tracing-marlow/span.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

// Logs a failed step, and passes the failure on only if it has left the proxy setting half-written.
Result<> tolerate(Result<> const& step, std::string_view what) {
    if (step) return {};
    log_error(LogCategory::Backup, "{}: {}", what, step.failure().full());
    return step.failure().find<SystemProxyPartlyApplied>() ? step : Result<>();
}

template <class T>
void commit(Layer<T>& layer, T value) {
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
    return needs_.changes.make(TRY(needs_.config.begin_change(wait)), wait,
                               [&](Change& change) { return restore_within(change, staged, wait); });
}

Result<> BackupRestore::restore_within(Change& change, StagedArchive const& staged, Wait const& wait) {
    auto const earlier = needs_.config.settings.data();
    TRY(replace_store(change, staged, wait));
    needs_.chosen_nodes.forget_profile();
    needs_.timer.refresh();
    needs_.reconciler.drop_impossible_tun(change);
    needs_.port_fallback.choose_free_mixed_port(change, wait);
    TRY(change.commit());  // the port stays, whatever becomes of the effects
    auto const applied = tolerate(needs_.patcher.apply_stored_settings(change, *earlier, wait),
                                  "Failed to apply restored tolmo config");
    // Also for restored settings that don't concern the core, or whose effect on it has failed.
    auto updated = needs_.updater.follow_settings(change, wait);
    if (updated) updated = change.commit();
    if (!updated) {
        change.discard();
        TRY(needs_.usable_runtime.prepare(change, wait));  // the previous profile is gone
    }
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    needs_.port_fallback.announce_mixed_port_fallback();
    if (!updated)
        return updated.failure().context(
            "the backup's files are restored, but the core doesn't run with them");
    return applied;
}

Result<> BackupRestore::replace_store(Change const&, StagedArchive const& staged, Wait const& wait) {
    auto& config = needs_.config;
    // Small edits of the list take only this lock, and would save the old list over the restored one.
    auto const edits = TRY(config.profiles.lock_edits(wait));
    auto const ours = config.settings.data();
    auto restored = staged.settings().value_or(*ours);
    restored.webdav_url = ours->webdav_url;
    restored.webdav_username = ours->webdav_username;
    restored.webdav_password = ours->webdav_password;
    // An archive may come from a server that the user doesn't control. It neither names a program to run nor opens the
    // core's interface, points the desktop past the core, or names a page that is given the core's secret.
    for (auto const setting : {&ITolmo::startup_script, &ITolmo::proxy_host, &ITolmo::pac_file_content})
        restored.*setting = (*ours).*setting;
    restored.enable_external_controller = ours->enable_external_controller;
    restored.web_ui_list = ours->web_ui_list;

    // This machine lacks the shells of Windows.
    if (auto const shell = value_of<&ITolmo::env_type>(restored); shell == "powershell" || shell == "cmd")
        restored.env_type = ours->env_type;

    remove_accepted_texts();
    TRY(staged.put_in_place(value_of<&ITolmo::startup_script>(*ours).str()));
    auto const port_before = config.core_config.data()->mixed_port();
    if (auto core = staged.core_config()) {
        core->take_controller_keys(*config.core_config.data());
        TRY(save_core_config(*core));
    }
    commit(config.core_config, load_core_config(config.documents));
    // The port that stood in for a taken one must not hide another.
    if (config.core_config.data()->mixed_port() != port_before) config.runtime_mixed_port_override = 0;
    commit(config.profiles, load_profiles(config.documents));
    take_ports(restored, *config.core_config.data());
    TRY(save_settings(restored));
    if (!staged.lost_settings().empty())
        config.documents.add(
            DocumentNotice::of_lost_values(TRY(tolmo_config_path()), staged.lost_settings()));
    commit(config.settings, std::move(restored));
    if (auto const& missing = staged.missing_files(); !missing.empty())
        needs_.events.post_notice(NoticeStatus::BackupLacksFiles,
                                  fmt::format("{}", fmt::join(missing, "\n")));
    return {};
}

}  // namespace tolmo
