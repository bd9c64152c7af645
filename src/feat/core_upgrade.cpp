#include "feat/core_upgrade.h"

#include <unistd.h>

#include "base/file_writing.h"
#include "base/files.h"
#include "base/number.h"
#include "base/white_space.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/retry.h"
#include "config/config.h"
#include "config/selected_core.h"
#include "context/product.h"
#include "core/download.h"
#include "core/notify/page_events.h"
#include "core/runstate/run_state.h"
#include "core/service/privileged_actions.h"
#include "core/service/service_mode.h"
#include "core/update/staged_core.h"
#include "feat/core_control.h"
#include "http/status.h"
#include "platform/child.h"
#include "tracing-marlow/span.h"
#include "updater/watchdog.h"
#include "utils/core_program.h"

namespace tolmo {

using std::filesystem::path;

namespace {

constexpr std::uint64_t probe_seconds = 20, download_seconds = 3600;
constexpr std::chrono::seconds longest_silence{30};  // of a site that sends the package
constexpr std::uint64_t largest_version_file = 64 << 10, largest_package = 64 << 20;
constexpr std::string_view alpha_folder = "Prerelease-Alpha";

Result<std::string> probe_version(Downloader const& downloader, std::string const& url,
                                  RequestProxyKind route, Wait const& wait) {
    auto const reply = downloader.http_get(url,
                                           {.proxy_kind = route,
                                            .timeout_seconds = probe_seconds,
                                            .max_bytes = largest_version_file,
                                            .stay_on_https = true},
                                           wait);
    if (!reply) {
        log_debug(LogCategory::Core, "core upgrade: version probe via {} failed: {}", text_of(route),
                  reply.failure().full());
        return reply.failure().context(fmt::format("{} could not reach {}", text_of(route), url));
    }
    if (!http::is_success(reply->status)) {
        log_debug(LogCategory::Core, "core upgrade: version probe via {}: status {}", text_of(route),
                  reply->status);
        return with_fault_of_status(fail("{} returned status {}", url, reply->status), reply->status);
    }
    auto const version = trimmed(reply->body);
    if (is_usable_core_version(version)) return std::string(version);
    log_warn(LogCategory::Core, "core upgrade: {} returned an unusable version: {:?}", url, version);
    return fail("{} returned an unusable version", url);
}

path rollback_path(path const& core) {
    return core.parent_path() / fmt::format(".{}.rollback", core.filename().string());
}

// Returns whether there was anything to restore.
bool restore_old_core(path const& core) { return rename(rollback_path(core).c_str(), core.c_str()) == 0; }

// Replaces the service's own copy. May wait for a password.
Result<> submit_core_to_service(std::string const& name, Wait const& wait) {
    return run_service_installer({{name, TRY(core_program(name))}}, /*core_only=*/true, wait);
}

}  // namespace

struct CoreUpgrade::Release {
    bool is_alpha;
    std::string version;
    RequestProxyKind route;  // that has delivered the version
};

// Keeps the old core under a second name until the new one runs, so that it can be rolled back. A first core has nothing
// to go back to: it stays if the program ends before it runs.
struct CoreUpgrade::Swap {
    Swap(path managed_core, std::string installed)
        : core(std::move(managed_core)), old_version(std::move(installed)) {
        unlink(rollback.c_str());
        if (is_first || old_version.empty() || link(core.c_str(), rollback.c_str()) == 0) return;
        // Not every file system has hard links. Half a copy must not be rolled back to.
        auto const copy = path(rollback) += ".tmp";
        std::error_code failed;
        if (!copy_file(core, copy, std::filesystem::copy_options::overwrite_existing, failed) ||
            rename(copy.c_str(), rollback.c_str()) != 0)
            unlink(copy.c_str());
    }
    ~Swap() { unlink(rollback.c_str()); }

    path const core;
    path const rollback = rollback_path(core);
    std::string const old_version;  // empty if the old core didn't run: then there is no rollback
    bool const is_first = is_missing(core);
    bool service_has_new_core = false;
};

Result<CoreUpgradeReport> CoreUpgrade::upgrade_brask_core(Wait const& wait, bool force) {
    Span span("upgrade_brask_core");
    auto const upgrading = TRY(upgrade_lock_.lock(wait));
    std::string const name(selected_core(*needs_.config.settings.latest()));
    span.record("core", name);
    auto const core = TRY(core_place(name).context("failed to locate the current executable"));
    auto const program = core_program(name);
    auto read = program ? read_core_version(*program, wait) : program.failure();
    if (!read)
        log_warn(LogCategory::Core, "core upgrade: unreadable installed core: {}", read.failure().full());
    auto const installed = std::move(read).value_or("");
    span.record("from", installed);

    Wait const until_staged(wait);
    std::shared_ptr<void> const end_of_progress(nullptr,
                                                [&](void*) { show_progress(std::nullopt, nullptr); });
    show_progress(CoreUpgradeProgress(), &until_staged);
    auto const staged = stage_latest(core, installed, force, until_staged);
    show_progress(CoreUpgradeProgress{.installing = true}, nullptr);
    if (until_staged.ended() && !wait.ended()) return CoreUpgradeReport{.upgraded = false, .cancelled = true};
    if (!staged) return with_way_by_hand(staged.failure(), core);
    if (!*staged) return CoreUpgradeReport{false};

    Swap swap(core, installed);
    TRY((*staged)->replace_core_binary(core));
    TRY(activate(swap, wait));
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    return CoreUpgradeReport{true};
}

void CoreUpgrade::show_progress(std::optional<CoreUpgradeProgress> progress, Wait const* downloading) {
    std::lock_guard guard(mutex_);
    progress_ = progress;
    downloading_ = downloading;
}

std::optional<CoreUpgradeProgress> CoreUpgrade::get_core_upgrade_progress() const {
    std::lock_guard guard(mutex_);
    return progress_;
}

void CoreUpgrade::cancel_core_upgrade() {
    if (std::lock_guard guard(mutex_); downloading_) downloading_->stop();
}

// Nothing if the newest version is installed.
Result<std::optional<StagedCore>> CoreUpgrade::stage_latest(path const& core, std::string const& installed,
                                                            bool force, Wait const& wait) {
    auto const latest = TRY(resolve_latest_version(core.filename().native().ends_with("-alpha"), wait));
    log_debug(LogCategory::Core, "core upgrade: latest version resolved via {}", text_of(latest.route));
    if (installed == latest.version && !force) return std::nullopt;
    return TRY(StagedCore::unpack(core, TRY(download_package(latest, wait)), latest.version, wait));
}

// What keeps the user from the site may last, and a core can come any other way.
Failure CoreUpgrade::with_way_by_hand(Failure const& failure, path const& core) const {
    auto const fault = fault_of(failure);
    if (fault && (fault->kind == FaultKind::DiskFull || fault->kind == FaultKind::FolderNotWritable))
        return failure;
    return failure.with(Fault{.values = {{"site", needs_.publisher.core_releases},
                                         {"package", needs_.publisher.core_asset + "-….gz"},
                                         {"file", core.filename()},
                                         {"coreFolder", core.parent_path()}}});
}

void CoreUpgrade::remove_leftovers() {
    for (auto const& name : core_builds) {
        auto const core = core_place(name);
        if (!core) continue;
        StagedCore::remove_leftovers(*core);
        // The program ended before the new core had proved itself.
        restore_old_core(*core);
        unlink(rollback_path(*core).c_str());  // rename() does nothing if both are names of one file
    }
}

Result<CoreUpgrade::Release> CoreUpgrade::resolve_latest_version(bool alpha, Wait const& wait) const {
    Span span("resolve_latest_version");
    span.record("alpha", alpha);
    using enum RequestProxyKind;
    auto const& site = needs_.publisher.core_releases;
    auto const url = alpha ? fmt::format("{}/download/{}/version.txt", site, alpha_folder)
                           : site + "/latest/download/version.txt";
    return try_alternatives(
        std::array{Localhost, System, None}, [&](RequestProxyKind route) -> Result<Release> {
            return Release{alpha, TRY(probe_version(needs_.downloader, url, route, wait)), route};
        });
}

Result<std::string> CoreUpgrade::download_package(Release const& release, Wait const& wait) {
    auto const url = fmt::format("{}/download/{}/{}-{}.gz", needs_.publisher.core_releases,
                                 release.is_alpha ? alpha_folder : release.version,
                                 needs_.publisher.core_asset, release.version);
    log_info(LogCategory::Core, "core upgrade: downloading {}", url);
    updater::Watchdog watchdog(longest_silence, 1, wait);
    auto const on_piece = [&](http::Reply const& head, std::size_t length) {
        watchdog.count(length);
        auto const* total = http::find(head.headers, "Content-Length");
        std::lock_guard guard(mutex_);
        progress_->received += length;
        progress_->total = total ? parse_decimal<std::uint64_t>(*total) : std::nullopt;
    };
    auto package = needs_.downloader.http_get_bytes(url,
                                                    {.proxy_kind = release.route,
                                                     .timeout_seconds = download_seconds,
                                                     .max_bytes = largest_package,
                                                     .stay_on_https = true,
                                                     .on_piece = on_piece},
                                                    watchdog.wait());
    if (!package) package = watchdog.verdict().value_or(package.failure());
    return std::move(package).context("failed to download {}", url);
}

Result<> CoreUpgrade::activate(Swap& swap, Wait const& wait) const {
    if (needs_.run_state.get_running_mode() == RunningMode::Service) {
        if (auto accepted = submit_core_to_service(swap.core.filename(), wait); !accepted) {
            roll_back(swap, wait);
            return accepted.failure().context("core replaced but not accepted by the service");
        }
        swap.service_has_new_core = true;
    }
    auto const restarted = needs_.control.restart_core_after_change(
        wait, "another version of it is installed", [&] { roll_back(swap, wait); });
    if (restarted) return {};
    auto const failure = restarted.failure().context("core replaced but failed to restart");
    auto const fault = fault_of(failure);
    bool const is_cores =
        !fault || fault->kind == FaultKind::CoreEnded || fault->kind == FaultKind::CoreSilent;
    return is_cores ? failure.with(Fault{FaultKind::CoreReplacementFails}) : failure;
}

// Also where the old core still runs: its next start must not meet a file that has never been started.
void CoreUpgrade::roll_back(Swap const& swap, Wait const& wait) const {
    bool const is_undone =
        swap.is_first ? !needs_.exiting && unlink(swap.core.c_str()) == 0 : restore_old_core(swap.core);
    if (!is_undone) return;
    log_warn(LogCategory::Core, "core upgrade: rolled back to {}", swap.old_version);
    if (swap.service_has_new_core) {
        if (auto restored = submit_core_to_service(swap.core.filename(), wait); !restored)
            log_warn(LogCategory::Core, "core upgrade: could not restore the service copy: {}",
                     restored.failure().full());
        // The failed start has marked the service as unavailable, and the next would go to a sidecar.
        needs_.service.detect_service_health(wait);
    }
}

}  // namespace tolmo
