#include "feat/update_install.h"

#include "base/file_writing.h"
#include "base/files.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/update/new_executable.h"
#include "core/update/update_cache.h"
#include "core/update/update_control.h"
#include "platform/child.h"
#include "platform/folders.h"
#include "shell/shell.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

constexpr std::chrono::seconds installer_time{30};

Failure already_installing() { return fail("an update install is already in progress"); }

// Windows' number for the language. Installers get it as "/LANG=1033"; the one for Linux shows no text and ignores it.
std::string_view installer_language_code(ITolmo const& settings) {
    auto const language = settings.get_language();
    if (language == "zh" || language == "zhtw") return "2052";
    if (language == "ru") return "1049";
    return language == "vi" ? "1066" : "1033";
}

Result<Descriptor> create_anew(std::filesystem::path const& name, bool executable) {
    unlink(name.c_str());
    return create_new_file(name, executable).context("failed to create {}", shown(name));
}

Result<> write_installer(std::filesystem::path const& name, std::string_view package) {
    auto file = TRY(create_anew(name, true));
    auto written = write_all(file.get(), package);
    if (written) written = flush_and_close(file, false);
    if (!written)
        return retold(written.failure(), "failed to write the installer: {}", written.failure().full());
    return {};
}

Result<> run_update_installer(std::string_view package, std::string_view language_code,
                              std::function<bool()> const& is_wanted) {
    auto const folder = TRY(own_program()).parent_path();
    if (access(folder.c_str(), W_OK) != 0) {
        SystemError const why;
        return fail("the program's folder {} can't be written: {}", shown(folder), why.message())
            .with(why)
            .with(NoNewFile{folder});
    }
    Program const installer{.path = TRY(home_path(HomeEntry::UpdateInstaller)),
                            .arguments = {"--passive", fmt::format("/LANG={}", language_code)},
                            .folder = folder};
    TRY(write_installer(installer.path, package));
    auto const log = TRY(app_logs_dir()) / "installer.log";
    return start_new_executable(Wait(), [&]() -> Result<> {
        if (!is_wanted()) return fail("a later try has taken this one's place");
        return start_outliving(installer, TRY(create_anew(log, false)));
    });
}

}  // namespace

struct UpdateInstall::Prepared {
    updater::OfferedUpdate update;
    std::string package;
};

Result<InstallUpdateOutcome> UpdateInstall::run_update_install(std::string const& version,
                                                               SendEvent const& send, Wait const& wait) {
    Wait const cancellable(wait);
    {
        std::lock_guard guard(mutex_);
        if (preparing_) return already_installing();
        preparing_ = &cancellable;
    }
    auto prepared = [&] {
        // A cancelled install has left the slot, and it may be the next one's by now.
        std::shared_ptr<void> const leave_slot(nullptr, [&](void*) {
            if (std::lock_guard guard(mutex_); preparing_ == &cancellable) preparing_ = nullptr;
        });
        return prepare_update_package(version, send, cancellable);
    }();
    if (cancellable.ended()) {
        log_info(LogCategory::System, "Update v{} cancelled", version);
        return InstallUpdateOutcome::Cancelled;
    }
    if (!prepared) return prepared.failure();
    if (!*prepared) return InstallUpdateOutcome::UpdateChanged;

    if (is_handing_over_.exchange(true)) return already_installing();
    log_info(LogCategory::System, "Installing update v{}...", version);
    send(download_event::Installing{}, Wait(wait, std::chrono::seconds(5)));
    clear_update_cache();
    auto const handed_over = hand_over(std::move(**prepared), wait);
    if (!handed_over) is_handing_over_ = false;
    TRY(handed_over);
    return InstallUpdateOutcome::Installed;
}

void UpdateInstall::cancel_update_download() {
    if (std::lock_guard guard(mutex_); preparing_) std::exchange(preparing_, nullptr)->stop();
}

// Nothing if that version is no longer offered.
Result<std::optional<UpdateInstall::Prepared>> UpdateInstall::prepare_update_package(
    std::string const& version, SendEvent const& send, Wait const& wait) {
    auto const& updater = needs_.control.updater;
    auto const update = TRY(updater.check(wait));
    if (!update || update->version != version) return std::nullopt;

    auto const held = TRY(needs_.control.cache_lock.lock(wait));
    if (auto cached = load_cached_package(updater, *update)) return Prepared{*update, *std::move(cached)};
    updater::DownloadHooks const hooks{
        .on_start = [&](auto length) { send(download_event::Started{length}, wait); },
        .on_piece = [&](auto length) { send(download_event::Progress{length}, wait); },
    };
    auto package = TRY(updater.download_update_package(*update, hooks, wait));
    send(download_event::Finished{}, wait);
    return Prepared{*update, std::move(package)};
}

Result<> UpdateInstall::hand_over(Prepared prepared, Wait const& wait) {
    // A stalled disk can't be interrupted, so the task may outlive this call and must not use `this`.
    auto const is_latest = [latest = latest_hand_over_, own = ++*latest_hand_over_] {
        return *latest == own;
    };
    auto task = in_background(
        needs_.pool,
        [&shell = needs_.shell, updater = needs_.control.updater, settings = needs_.config.settings.latest(),
         prepared = std::move(prepared), is_latest]() -> Result<> {
            auto started = updater.verify(prepared.update, prepared.package);
            if (started)
                started =
                    run_update_installer(prepared.package, installer_language_code(*settings), is_latest);
            if (!started) {
                if (is_latest()) remove_old_installer();
                return started;
            }
            // Not a quit, which could be called off: the end of the event loop stops the core and clears the proxy.
            shell.exit(0);
            return {};
        });
    auto const started = task.get(Wait(wait, installer_time));
    if (!started && wait.ended()) return wait.failure();
    if (!started)
        return fail("install timed out after {}s; it may still finish in the background",
                    installer_time.count());
    return *started;
}

void UpdateInstall::remove_old_installer() {
    if (auto file = home_path(HomeEntry::UpdateInstaller)) unlink(file->c_str());
}

}  // namespace tolmo
