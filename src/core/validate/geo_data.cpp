#include "core/validate/geo_data.h"

#include <algorithm>

#include <unistd.h>

#include "base/ascii_lower.h"
#include "base/files.h"
#include "base/folder.h"
#include "base/system_error.h"
#include "brask-tolmo-config-render/config_keys.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/core_home.h"
#include "brask-tolmo-runtime-bundle/destination.h"
#include "core/validate/core_files.h"
#include "core/validate/geo_data_files.h"
#include "data/yaml.h"
#include "platform/digest.h"
#include "platform/folders.h"
#include "utils/home_entries.h"
#include "utils/resources.h"

namespace tolmo {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view key = "geox-url";
constexpr std::string_view shared = "shared";
constexpr std::string_view in_use = "in-use";
constexpr std::string_view untried = "untried";
constexpr std::size_t most_unused = 4;
constexpr auto longest_unused = std::chrono::days(30);
constexpr auto longest_check = std::chrono::minutes(10);

// Where the links in the core's own folder lead. Users move the data folder, or put "core" elsewhere and a link in its
// place.
fs::path link_target(fs::path const& file) {
    std::error_code failed;
    auto const core = file.parent_path();
    return fs::relative(core.parent_path() / text_of(HomeEntry::GeoData), core, failed) / in_use /
           file.filename();
}

Result<> take_in(fs::path const& file, fs::path const& target) {
    std::error_code failed;
    if (!is_symlink(file, failed)) {
        auto const moved = move_file(file, target);
        return moved || is_system_error(moved.failure(), ENOENT) ? Result<>() : moved;
    }
    // The user's own. A relative one would lead elsewhere from there.
    auto const users_file = canonical(file, failed);
    if (!failed && users_file != canonical(target, failed)) {
        fs::remove(target, failed);
        create_symlink(users_file, target, failed);
    }
    if (!failed) fs::remove(file, failed);
    return failed ? SystemError(failed.value()) : Result<>();
}

// Others are the user's own.
bool is_made_by_program(fs::path const& folder) {
    auto const name = folder.filename().native();
    std::error_code unknown;
    return name.size() == 64 && name.find_first_not_of("0123456789abcdef") == name.npos &&
           is_directory(symlink_status(folder, unknown));
}

// Also takes in the files that the core has made in its own folder, where it couldn't read one, or that the user has put
// there. Where the file system has no symbolic links, all configurations share that folder.
Result<fs::path> prepare_folder_in_use() {
    auto const core = TRY(core_home_dir()), all = TRY(home_path(HomeEntry::GeoData));
    std::error_code failed;
    if (auto made = make_geo_data_folder(); !made) {
        // The core would download its own, from the profile's addresses, and they would outlast the profile.
        for (auto const name : runtime_geodata_files)
            create_symlink(link_target(core / name), core / name, failed);  // unless there is one
        return made.failure();
    }
    create_symlink(shared, all / in_use, failed);  // unless there is one
    auto const name = read_symlink(all / in_use, failed);
    if (failed) return core;
    auto folder = all / name;
    TRY(make_private_folder(folder));
    for (auto const& file : list_folder(core).value_or({})) {
        if (!is_geo_data(file.filename().native()) || !exists(file, failed) || is_directory(file, failed))
            continue;
        if (read_symlink(file, failed) == link_target(file)) continue;
        auto target = folder / file.filename();
        if (look_at_geo_data(file) == GeoDataState::Damaged)
            target += damaged_extension;  // there may be a sound one
        TRY(take_in(file, target).context("failed to move {}", shown(file)));
    }
    for (auto const& file : list_folder(folder).value_or({}))
        if (is_geo_data(file.filename().native()))
            create_symlink(link_target(core / file.filename()), core / file.filename(),
                           failed);  // unless there is one
    return folder;
}

// What was damaged may be whole by now: another program was still writing it, or the disk with it is there again.
void take_back_whole_files(fs::path const& folder) {
    std::error_code failed;
    for (auto const& kept : list_folder(folder).value_or({}))
        if (auto const file = folder / kept.stem();
            kept.extension() == damaged_extension && is_geo_data(file.filename().native()) &&
            look_at_geo_data(kept) != GeoDataState::Damaged && look_at_geo_data(file) == GeoDataState::Empty)
            fs::rename(kept, file, failed);
}

// Where a file is missing or damaged, the core would try to download another one at each rule that needs it, and carry no
// traffic meanwhile, or end. So it gets the shared one, or one that holds nothing. A damaged one may be the user's, and is
// kept beside it.
Result<> provide_geo_data(fs::path const& folder, fs::path const& shared_folder, std::string_view name) {
    std::error_code ignored;
    auto file = find_geo_data(folder, name);
    for (; look_at_geo_data(file) == GeoDataState::Damaged; file = find_geo_data(folder, name)) {
        auto const place = fs::path(file) += damaged_extension;
        fs::remove(place, ignored);  // if both are names of one file, a move would do nothing
        TRY(move_file(file, place));
    }
    if (look_at_geo_data(file) == GeoDataState::Incomplete)
        TRY(save_file_atomically(file, TRY(read_bytes(file)).append(list_of_china)));
    auto const source = find_geo_data(shared_folder, name);
    if (look_at_geo_data(file) != GeoDataState::Usable && folder != shared_folder &&
        look_at_geo_data(source) == GeoDataState::Usable) {
        auto const copy = folder / source.filename();
        TRY(copy_file_atomically(source, copy, IfTaken::replace));
        last_write_time(copy, last_write_time(source, ignored), ignored);
    } else if (is_missing(file)) {
        // A shipped file takes its place, since it is newer, and one that the core or the user puts there comes before it.
        auto const empty = folder / (name.ends_with(".dat") ? ascii_lower(name) : name);
        TRY(save_file_atomically(empty, empty_geo_data(name), {.lasting = false}));
        last_write_time(empty, fs::file_time_type::clock::from_sys(std::chrono::sys_seconds()), ignored);
    }
    return {};
}

// What can't be written, as on a full disk, is downloaded.
Result<> add_usual_files(fs::path const& folder) {
    std::error_code ignored;
    TRY(make_private_folder(folder));
    copy_shipped_resources(TRY(app_resources_dir()), folder);
    auto const source = TRY(home_path(HomeEntry::GeoData)) / shared;
    take_back_whole_files(folder);
    for (auto const name : geo_data::all)
        if (auto const provided = provide_geo_data(folder, source, name); !provided)
            log_failure(LogCategory::Core, provided.failure());
    // Lists of rules are looked at every ten seconds, and the disk may sleep meanwhile.
    auto const now = fs::file_time_type::clock::now();
    if (last_write_time(folder, ignored) < now - longest_check / 2) last_write_time(folder, now, ignored);
    return {};
}

// Profiles come and go, and so do the addresses that they name.
void remove_unused(fs::path const& used) {
    std::error_code unknown;
    std::vector<std::pair<fs::file_time_type, fs::path>> unused;
    for (auto const& folder : list_folder(used.parent_path()).value_or({}))
        if (is_made_by_program(folder) && folder != used)
            unused.emplace_back(last_write_time(folder, unknown), folder);
    std::ranges::sort(unused, std::greater());
    auto const oldest = fs::file_time_type::clock::now() - longest_unused;
    for (std::size_t i = 0; i < unused.size(); ++i)
        if (i >= most_unused || unused[i].first < oldest) (void)remove_at_any_depth(unused[i].second).ok();
}

// A subscription may name other addresses at each update, and be refused each time. Another check may still need the folder
// of the last one.
void remember_untried(fs::path const& home) {
    std::error_code failed;
    auto const link = home.parent_path() / untried;
    if (auto const earlier = home.parent_path() / read_symlink(link, failed);
        !failed && is_made_by_program(earlier) &&
        last_write_time(earlier, failed) < fs::file_time_type::clock::now() - longest_check)
        (void)remove_at_any_depth(earlier).ok();
    fs::remove(link, failed);
    create_symlink(home.filename(), link, failed);
}

}  // namespace

Result<> make_geo_data_folder() {
    auto const all = TRY(home_path(HomeEntry::GeoData));
    std::error_code unknown;
    if (auto const target = read_symlink(all, unknown); !unknown && !exists(all, unknown))
        return fail("{} is a link to {}, which doesn't exist", shown(all), shown(target));
    return make_private_folder(all / shared).context("failed to create {}", shown(all));
}

std::string geo_data_folder(Mapping const& config) {
    auto const* addresses = config.find(key);
    return addresses ? geo_data_folder(write_core_yaml(Mapping{{key, *addresses}})) : std::string(shared);
}

std::string geo_data_folder(std::string_view yaml) {
    auto const line = fmt::format("\n{}:", key);
    auto const before = yaml.find(line);
    if (before == yaml.npos && !yaml.starts_with(line.substr(1))) return std::string(shared);
    auto const begin = before == yaml.npos ? 0 : before + 1;
    auto end = yaml.find('\n', begin);
    while (end != yaml.npos && yaml.substr(end + 1).starts_with(' ')) end = yaml.find('\n', end + 1);
    return sha256_hex(yaml.substr(begin, end - begin));
}

std::optional<Mapping> core_keys_of_text(std::string_view yaml) {
    auto const read = read_core_yaml(yaml);
    auto const merged = read ? apply_merge_keys(*read) : read;
    if (!merged) return std::nullopt;
    auto config = merged->mapping() ? *merged->mapping() : Mapping();
    lowercase_config_keys(config);
    return config;
}

Result<fs::path> prepare_home_for_check(std::string const& folder) {
    std::error_code exists;
    auto const core = TRY(core_home_dir()), used = prepare_folder_in_use().value_or("");
    if (used.empty()) return core;
    auto home = used == core ? core : used.parent_path() / folder;
    if (is_missing(home)) remember_untried(home);
    TRY(add_usual_files(home));
    if (home == core) return home;
    auto const rest = fs::relative(core, home, exists);
    for (auto const& entry : list_folder(core).value_or({}))
        if (auto const name = entry.filename(); !is_geo_data(name.native()) && name != "cache.db")
            create_symlink(rest / name, home / name, exists);
    return home;
}

Result<> use_geo_data(Mapping const& config) {
    auto const core = TRY(core_home_dir());
    auto const before = prepare_folder_in_use();
    if (!before) return log_error(LogCategory::Core, "{}", before.failure().full()), Result<>();
    if (*before == core) return add_usual_files(core);
    auto const next = before->parent_path() / geo_data_folder(config), link = next.parent_path() / in_use;
    std::error_code failed;
    if (auto const tried = next.parent_path() / untried; read_symlink(tried, failed) == next.filename())
        fs::remove(tried, failed);
    if (next != *before) {
        TRY(add_usual_files(next));
        auto const draft = fs::path(link) += ".tmp";
        fs::remove(draft, failed);
        create_symlink(next.filename(), draft, failed);
        if (!failed) fs::rename(draft, link, failed);
        if (failed) return SystemError(failed.value()).context("failed to put geo data in place");
    }
    for (auto const& file : list_folder(core).value_or({}))
        if (is_geo_data(file.filename().native()) && !exists(file, failed)) fs::remove(file, failed);
    TRY(prepare_folder_in_use());
    remove_unused(next);
    return {};
}

std::string describe_geo_data_in_use() {
    auto files = list_folder(prepare_folder_in_use().value_or("")).value_or({});
    std::erase_if(files, [](fs::path const& file) { return !is_geo_data(file.filename().native()); });
    std::ranges::sort(files);
    return describe_files(files);
}

}  // namespace tolmo
