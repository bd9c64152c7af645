#include "core/backup/archive.h"

#include <fmt/chrono.h>
#include <unistd.h>

#include "base/file_writing.h"
#include "base/files.h"
#include "base/folder.h"
#include "base/system_error.h"
#include "base/unix_time.h"
#include "base/utf8.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "config/profile_list.h"
#include "data/json.h"
#include "data/yaml.h"
#include "platform/folders.h"
#include "utils/home_entries.h"
#include "zip/writer.h"

namespace tolmo {

using std::filesystem::path;

namespace {

// All that goes into an archive, as it is at one moment: every file that the list of profiles names is there.
struct Snapshot {
    // Links to the files, which may be large: the program replaces files and never changes them.
    path profiles;
    std::vector<std::pair<HomeEntry, std::string>> documents;
};

Result<> link_profile_files(path const& target) {
    TRY(make_private_folder(target));
    auto const folder = TRY(app_profiles_dir());
    if (is_missing(folder)) return {};
    for (auto const& file : TRY(list_folder(folder))) {
        std::error_code unknown;
        if (!is_regular_file(file, unknown) || is_unchanged_accepted_text(file)) continue;
        if (find_invalid_utf8(file.filename().native())) return fail("Invalid file name encoding");
        auto const linked = link_or_copy(file, target / file.filename());
        // Another program may have deleted or renamed it meanwhile.
        if (!linked && !is_system_error(linked.failure(), ENOENT)) return linked;
    }
    return {};
}

Result<Snapshot> take_snapshot(path const& folder, Config& config, Wait const& wait) {
    auto const no_change = TRY(config.begin_change(wait));
    auto const same_profiles = TRY(config.profiles.lock_edits(wait));
    Snapshot snapshot{folder / "profiles", {}};
    TRY(link_profile_files(snapshot.profiles));
    using enum HomeEntry;
    for (auto const document : {BaseConfig, Settings, DnsConfig, ProfileList}) {
        auto const file = TRY(home_path(document));
        if (document == DnsConfig && is_missing(file)) continue;
        auto content = TRY(read_bytes(file));
        std::vector<LostValue> lost;  // as in the store
        if (document == Settings) content = TRY(settings_without_webdav(content, lost));
        TRY(require_readable_size(text_of(document), content));
        snapshot.documents.emplace_back(document, std::move(content));
    }
    return snapshot;
}

Result<> write_archive(path const& target, Snapshot const& snapshot, Wait const& wait) {
    auto file = TRY(create_new_file(target));
    zip::Writer archive([&](std::string_view bytes) { return write_all(file.get(), bytes); });
    TRY(archive.add("profiles/", ""));
    for (auto const& profile : TRY(list_folder(snapshot.profiles))) {
        if (wait.ended()) return wait.failure();
        TRY(archive.add("profiles/" + profile.filename().string(), TRY(read_bytes(profile))));
    }
    for (auto const& [document, content] : snapshot.documents) TRY(archive.add(text_of(document), content));
    TRY(archive.finish());
    return flush_and_close(file);
}

// The backup folder may be a link to another volume. The source goes with its scratch folder.
Result<> move_backup_file(path const& from, path const& to) {
    if (rename(from.c_str(), to.c_str()) == 0) return {};
    log_warn(LogCategory::Backup, "Failed to rename backup file directly, fallback to copy/remove: {}",
             SystemError().message());
    auto copied = copy_file_atomically(from, to, IfTaken::replace);
    if (!copied) return retold(copied.failure(), "Failed to copy backup file: {}", copied.failure().full());
    return {};
}

}  // namespace

// The documents are read as a whole. A long text, such as a picture in a style sheet, takes a few times its size then, but
// many small values take some forty times theirs.
Result<> require_readable_size(std::string_view name, std::string_view yaml) {
    constexpr std::string_view before_values = "\n,:[{";
    constexpr std::ptrdiff_t most_values = 4 << 20;
    if (yaml.size() <= largest_document &&
        std::ranges::count_if(yaml, [&](char c) { return before_values.contains(c); }) <= most_values)
        return {};
    return fail("{} is too large for a backup", name);
}

Result<BackupArchive> create_backup_archive(Config& config, Wait const& wait) {
    BackupArchive archive{fmt::format("linux-backup-{:%Y-%m-%d_%H-%M-%S}.zip", local_time()),
                          TRY(ScratchFolder::create())};
    TRY(write_archive(archive.path(), TRY(take_snapshot(archive.folder.path(), config, wait)), wait));
    return archive;
}

Result<std::string> store_local_backup(Config& config,
                                       std::function<std::string(std::string)> const& name_for,
                                       Wait const& wait) {
    auto archive = create_backup_archive(config, wait);
    if (!archive) {
        log_error(LogCategory::Backup, "Failed to create local backup: {}", archive.failure().full());
        return archive.failure();
    }
    auto const name = name_for(archive->file_name);
    auto const target = TRY(local_backup_dir()) / name;
    if (auto moved = move_backup_file(archive->path(), target); !moved) {
        log_error(LogCategory::Backup, "Failed to move local backup file to {}: {}", shown(target),
                  moved.failure().full());
        return moved.failure();
    }
    return name;
}

// As a tree, not as ITolmo: keys that this version doesn't know stay, and nothing is decrypted.
Result<std::string> settings_without_webdav(std::string_view yaml, std::vector<LostValue>& lost) {
    auto tree = read_yaml(yaml);
    if (!tree) tree = read_yaml(without_broken_blocks(yaml, lost));
    auto settings = TRY(json_form(TRY(std::move(tree))));
    if (auto* root = settings.mapping())
        for (auto const* key : {"webdav_url", "webdav_username", "webdav_password"})
            root->remove_in_order(key);
    return write_yaml(settings);
}

}  // namespace tolmo
