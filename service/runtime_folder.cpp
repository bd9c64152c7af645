#include "service/runtime_folder.h"

#include <algorithm>
#include <map>
#include <tuple>

#include "base/folder.h"
#include "base/hex.h"
#include "base/system_error.h"
#include "brask-tolmo-runtime-bundle/core_home.h"
#include "platform/digest.h"
#include "service/layout.h"
#include "service/user_files.h"

namespace tolmo::service {

namespace {

using std::filesystem::path;

constexpr char config_name[] = "brask-tolmo.yaml";
constexpr char origins_name[] = ".brask-tolmo-origins.json";
constexpr std::size_t largest_origins = 4 << 20;
constexpr std::size_t most_files = 10'000;  // the service keeps more about each than the request holds
constexpr std::uint64_t largest_asset = 1 << 30;
constexpr std::size_t chunk_size = 1 << 20;

// Where the folder's files came from, by destination.
struct Origins {
    std::map<std::string, std::string> assets;     // the source's version
    std::map<std::string, std::string> providers;  // a digest of the address, which can hold a token
    static constexpr auto fields = std::array{field<&Origins::assets>(), field<&Origins::providers>()};
};

Result<Origins> read_origins(UserFolder const& home) {
    return read_json<Origins>(TRY(TRY(home.open_file(origins_name)).read_all(largest_origins)));
}

Result<OpenFile> open_source(UserFolder const& data, Caller const& caller, std::string const& source) {
    auto file = TRY(data.open_file(path(source).lexically_relative(caller.app_data_dir)));
    if (file.size() > largest_asset) return SystemError(EFBIG);
    return file;
}

// An absolute one stays absolute, and is refused.
std::string in_core_home(std::string const& destination) { return path(core_folder) / destination; }

Result<> check_paths(Caller const& caller, StageRuntimeRequest const& runtime) {
    if (runtime.assets.size() + runtime.remote_providers.size() > most_files)
        return fail("the configuration has more than {} files", most_files);
    auto const rights = TRY(UserRights::take(caller.user));
    auto const data = TRY(UserFolder::open(rights, caller.app_data_dir));
    auto const home = TRY(UserFolder::open(rights, user_folder(caller.user.uid)));
    for (auto const& [source, destination] : runtime.assets) {
        TRY(open_source(data, caller, source)
                .context("the asset {:?} is not a usable file of the application data root", source));
        TRY(home.check_destination(in_core_home(destination)));
    }
    for (auto const& provider : runtime.remote_providers)
        TRY(home.check_destination(in_core_home(provider.destination)));
    return {};
}

// Removes the files that a new runtime must not find, and forgets them.
Result<> remove_outdated(UserFolder const& home, path const& folder, StageRuntimeRequest const& runtime,
                         Origins& origins) {
    std::map<std::string, std::string> still_named;
    for (auto const& asset : runtime.assets) {
        if (auto known = origins.assets.extract(asset.destination)) still_named.insert(std::move(known));
        origins.providers.erase(asset.destination);
    }
    for (auto const& [destination, version] : std::exchange(origins.assets, std::move(still_named)))
        (void)home.remove(in_core_home(destination));  // the user may have put anything there
    // Geo data that the core has downloaded by itself came from the earlier configuration's addresses.
    for (auto const& file : list_folder(folder).value_or({})) {
        auto const name = file.filename().native();
        if (is_geo_data(name) && !std::ranges::count(runtime.assets, name, &StagedAsset::destination))
            (void)home.remove(in_core_home(name));
    }
    for (auto const& [destination, url, _] : runtime.remote_providers) {
        auto const digest = sha256_hex(url);
        auto const file = in_core_home(destination);
        if (std::exchange(origins.providers[destination], digest) != digest)
            TRY(home.remove(file).context("failed to remove {:?}", destination));
        TRY(home.make_room(file).context("failed to make room for {:?}", destination));
    }
    return {};
}

// A copy gets its source's time, and its name once it is complete.
bool is_copy(OpenFile const& copy, OpenFile const& source) {
    auto const &a = copy.status.st_mtim, &b = source.status.st_mtim;
    return copy.size() == source.size() && a.tv_sec == b.tv_sec && a.tv_nsec == b.tv_nsec;
}

bool is_older(OpenFile const& file, OpenFile const& other) {
    auto const &a = file.status.st_mtim, &b = other.status.st_mtim;
    return std::tie(a.tv_sec, a.tv_nsec) < std::tie(b.tv_sec, b.tv_nsec);
}

// None is needed: if one can't be copied, as on a full disk, the core downloads it.
void copy_downloaded_lists(UserFolder const& data, UserFolder const& home, Caller const& caller,
                           std::vector<StagedRemoteProvider> const& providers) {
    for (auto const& provider : providers) {
        auto const list = open_source(data, caller, provider.source);
        if (!list || list->size() == 0) continue;
        auto const copy = in_core_home(provider.destination);
        auto const present = home.open_file(copy);
        // After a power cut, a list that the core has just written is empty.
        if (!present || present->size() == 0 || is_older(*present, *list)) (void)home.write(copy, *list);
    }
}

}  // namespace

path runtime_config_file(uid_t user) { return user_folder(user) / config_name; }

Result<> check_runtime(Caller const& caller, StageRuntimeRequest const& runtime) {
    auto const home = user_folder(caller.user.uid);
    TRY(make_folder(home.parent_path(), root, 0755));
    TRY(make_folder(home, caller.user, 0700));
    return or_deny(service_code::invalid_runtime_path, check_paths(caller, runtime));
}

Result<> write_runtime(Caller const& caller, StageRuntimeRequest const& runtime, CoreState state) {
    auto const rights = TRY(UserRights::take(caller.user));
    auto const data = TRY(UserFolder::open(rights, caller.app_data_dir));
    auto const home = TRY(UserFolder::open(rights, user_folder(caller.user.uid)));
    auto origins = read_origins(home).value_or({});
    // Until the new list is written there is none, so after a failure or a kill no file is trusted.
    TRY(home.remove(origins_name).context("failed to remove {}", origins_name));
    auto const folder = core_home(caller.user.uid);
    if (std::error_code failed; !create_directory(folder, failed) && failed)
        return SystemError(failed.value()).context("failed to create {}", folder.native());
    TRY(remove_outdated(home, folder, runtime, origins));
    for (auto const& [source, destination] : runtime.assets) {
        auto const file = TRY(open_source(data, caller, source).context("failed to read {:?}", source));
        auto const copy = in_core_home(destination);
        auto const present = home.open_file(copy);
        auto& known = origins.assets[destination];
        bool const is_known = known == file.version();
        known = file.version();
        if (present && (state == CoreState::Running ? is_known : is_copy(*present, file))) continue;
        TRY(home.write(copy, file).context("failed to write {:?}", destination));
    }
    TRY(home.write(origins_name, write_json(origins)).context("failed to write {}", origins_name));
    // So a full disk doesn't keep the same core from starting again.
    if (auto const present = home.open_file(config_name);
        !present || present->size() != runtime.yaml.size() ||
        present->read_all(runtime.yaml.size()).value_or("") != runtime.yaml)
        TRY(home.write(config_name, runtime.yaml).context("failed to write {}", config_name));
    copy_downloaded_lists(data, home, caller, runtime.remote_providers);
    return {};
}

Result<RuntimeFileOutcome> read_runtime_file(User user, RuntimeFileRequest const& request) {
    auto const rights = TRY(UserRights::take(user));
    auto const file =
        TRY(UserFolder::open(rights, user_folder(user.uid))).open_file(in_core_home(request.destination));
    if (!file && is_absent(file.failure())) return RuntimeFileOutcome(runtime_file::Absent{});
    if (!file) return Denial{service_code::invalid_runtime_path, file.failure().full()};
    auto const [seconds, nanoseconds] = file->status.st_mtim;
    auto const bytes = TRY(file->read(request.offset, chunk_size));
    return RuntimeFileOutcome(runtime_file::Chunk{
        to_hex(bytes), file->size(),
        seconds < 0 ? std::nullopt
                    : std::optional(static_cast<std::uint64_t>(seconds) * 1'000'000'000 + nanoseconds)});
}

}  // namespace tolmo::service
