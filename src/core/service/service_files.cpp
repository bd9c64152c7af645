#include "core/service/service_files.h"

#include <list>

#include "base/files.h"
#include "base/linked_file.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/bundle.h"
#include "config/config.h"
#include "core/owner_identity/credentials.h"
#include "core/runstate/run_state.h"
#include "core/service/owner_sessions.h"
#include "core/service/provider_snapshot.h"
#include "core/service/runtime_files.h"
#include "core/validate/geo_data_files.h"
#include "tracing-marlow/span.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

using std::filesystem::path;
using Outcome = RuntimeFileCopy::Outcome;

// The precision in which the times of two copies are compared.
constexpr std::int64_t time_step_ns = 100;

// A file that the data folder doesn't hold, or only as an empty one in its place, is never fetched.
Result<> sync_geodata_file(RuntimeFiles const& files, std::string const& name, path const& local,
                           Wait const& wait) {
    auto const ours = stamp_of(local);
    if (!ours || look_at_geo_data(local) != GeoDataState::Usable) return {};
    auto const theirs = TRY(files.fetch_runtime_file_chunk({name, UINT64_MAX}, wait)).chunk;
    if (!theirs || !theirs->mtime_ns) return {};
    if (std::cmp_less_equal(*theirs->mtime_ns / time_step_ns, ours->changed / time_step_ns)) return {};

    auto staging = TRY(StagingFile::create(local));
    auto const copy = TRY(files.decode_runtime_file_chunk(name, staging, wait));
    if (copy.outcome != Outcome::Copied || !copy.mtime_ns) return {};
    return staging.replace_destination();
}

Result<std::vector<RemoteRuntimeProvider>> list_runtime_remote_providers(Config& config, path const& root) {
    auto const runtime = config.runtime.data();
    if (!runtime->config) return {};
    return collect_remote_providers(*runtime->config, root);
}

struct StagedProviderCache {
    RemoteRuntimeProvider entry;
    StagingFile staging;
    RuntimeFileCopy copy;
};
using StagedCaches = std::list<StagedProviderCache>;

// Leaves out the providers whose cache can't be had now.
Result<StagedCaches> stage_caches(RuntimeFiles const& files,
                                  std::vector<RemoteRuntimeProvider> const& entries, path const& root,
                                  Wait const& wait) {
    StagedCaches staged;
    for (auto const& entry : entries) {
        auto const local = path_inside(root, entry.destination);
        auto staging = local ? StagingFile::create(*local) : local.failure();
        if (!staging) {
            log_warn(LogCategory::Service, "{}", staging.failure().full());
            continue;
        }
        auto const copy = files.decode_runtime_file_chunk(entry.destination, *staging, wait);
        if (wait.ended()) return wait.failure();
        if (!copy)
            log_warn(LogCategory::Service, "failed to read provider cache {} into {}: {}", entry.destination,
                     shown(staging->path()), copy.failure().full());
        else if (copy->outcome == Outcome::SessionEnded)
            return fail("the service session ended while provider caches were being read");
        else if (copy->outcome == Outcome::Copied)
            staged.emplace_back(entry, staging.take(), *copy);
    }
    return staged;
}

// Whether the core has left the provider alone during the copy, and knows the version that was copied.
bool agrees_with_core(StagedProviderCache const& cache, ProviderSnapshot const& before,
                      ProviderSnapshot const& after) {
    ProviderKey const key{cache.entry.section, cache.entry.name};
    if (!before.contains(key) || !after.contains(key)) return before.contains(key) == after.contains(key);
    auto const updated = after.at(key);
    if (before.at(key) != updated) return false;
    return !updated || !cache.copy.mtime_ns || *cache.copy.mtime_ns <= *updated + runtime_file_settle_ns;
}

Result<bool> is_unchanged_in_service(StagedProviderCache const& cache, RuntimeFiles const& files,
                                     Wait const& wait) {
    auto const [end, session_ended] =
        files.fetch_runtime_file_chunk({cache.entry.destination, cache.copy.len}, wait).value_or({});
    if (session_ended) return fail("the service session ended while provider caches were being verified");
    return end && end->hex.empty() && end->len == cache.copy.len && end->mtime_ns == cache.copy.mtime_ns;
}

// Returns how many local files were replaced.
std::uint64_t commit_caches(StagedCaches& verified, std::vector<RemoteRuntimeProvider> const& configured) {
    std::uint64_t replaced = 0;
    for (auto& [entry, staging, copy] : verified) {
        if (std::ranges::count(configured, entry) == 0) continue;
        if (staging.equals_destination()) {
            // By its time, an earlier list that stood in is told from the new one.
            std::error_code failed;
            auto const time = last_write_time(staging.path(), failed);
            if (!failed) last_write_time(staging.destination(), time, failed);
            continue;
        }
        if (auto const renamed = staging.replace_destination())
            ++replaced;
        else
            log_warn(LogCategory::Service, "failed to rename provider cache {} to {}: {}",
                     shown(staging.path()), shown(staging.destination()), renamed.failure().message());
    }
    return replaced;
}

}  // namespace

ServiceFiles::ServiceFiles(Needs needs)
    : needs_(needs), provider_sync_("provider-sync", {}, [this](std::uint32_t, Wait const& wait) {
          return sync_runtime_providers_by_service(wait);
      }) {}

void ServiceFiles::prepare_validation_files_by_service(Wait const& wait) {
    auto const session = needs_.sessions.current_owner_session();
    if (!session || !session->capabilities.runtime_files) return;
    auto const credentials = build_service_credentials();
    auto const home = core_home_dir();
    if (!credentials || !home) return;

    RuntimeFiles const files{needs_.client, *credentials, session->credential};
    for (auto const name : runtime_geodata_files) {
        auto const synced = sync_geodata_file(files, std::string(name), behind_links(*home / name), wait);
        if (wait.ended()) return;
        // A service that hangs would take as long for each of the others.
        if (!synced)
            return log_warn(LogCategory::Service, "failed to sync geo database {}: {}", name,
                            synced.failure().full());
    }
}

void ServiceFiles::request_provider_cache_sync(Duration delay) {
    provider_sync_.request([when = later(Clock::now(), delay)](ProviderSyncPolicy::Requests& requests) {
        return std::exchange(requests.earliest, std::min(requests.earliest, when)) > when;
    });
}

void ServiceFiles::sync_runtime_providers() {
    if (needs_.run_state.get_running_mode() == RunningMode::Service)
        request_provider_cache_sync(std::chrono::seconds(2));
}

Result<ProviderSyncCounts> ServiceFiles::sync_runtime_providers_by_service(Wait const& wait) {
    Span span("sync_runtime_providers_by_service");
    auto const session = needs_.sessions.current_owner_session();
    if (!session || !session->capabilities.provider_sync) return {};
    RuntimeFiles const files{needs_.client, TRY(build_service_credentials()), session->credential};
    auto const root = TRY(canonical_path(TRY(core_home_dir())));

    auto const before = snapshot_core_providers(needs_.core, wait);
    auto const entries = TRY(list_runtime_remote_providers(needs_.config, root));
    auto staged = TRY(stage_caches(files, entries, root, wait));
    auto const after = snapshot_core_providers(needs_.core, wait);
    if (!before || !after) {
        log_warn(LogCategory::Service, "provider caches were not synced: {}",
                 (before ? after : before).failure().full());
        return ProviderSyncCounts{.pending = entries.size()};
    }

    StagedCaches verified;
    for (auto& cache : staged)
        if (agrees_with_core(cache, *before, *after) && TRY(is_unchanged_in_service(cache, files, wait)))
            verified.push_back(std::move(cache));
    ProviderSyncCounts counts{.pending = entries.size() - verified.size()};

    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    if (needs_.run_state.get_running_mode() == RunningMode::Service &&
        needs_.sessions.is_current(files.session))
        counts.synced = commit_caches(verified, TRY(list_runtime_remote_providers(needs_.config, root)));
    span.record("synced", counts.synced);
    span.record("pending", counts.pending);
    return counts;
}

}  // namespace tolmo
