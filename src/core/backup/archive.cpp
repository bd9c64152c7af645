#include "core/backup/archive.h"

#include <fmt/chrono.h>

#include "base/files.h"
#include "base/folder_tree.h"
#include "base/system_error.h"
#include "base/utf8.h"
#include "brask-tolmo-logging/log.h"
#include "data/json.h"
#include "data/yaml.h"
#include "utils/home_entries.h"
#include "zip/writer.h"

namespace tolmo {

using std::filesystem::path;

namespace {

Result<> add_profile_files(zip::Writer& archive, Wait const& wait) {
    TRY(archive.add("profiles/", ""));
    auto const folder = TRY(app_profiles_dir());
    if (is_missing(folder)) return {};
    auto const files = TRY(list_folder(folder));
    for (auto const& file : files) {
        if (wait.ended()) return wait.failure();
        std::error_code unknown;
        if (!is_regular_file(file, unknown)) continue;
        auto const name = file.filename().string();
        if (find_invalid_utf8(name)) return fail("Invalid file name encoding");
        auto content = read_bytes(file);
        if (!content && is_system_error(content.failure(), ENOENT)) continue;  // deleted or renamed meanwhile
        TRY(archive.add("profiles/" + name, TRY(std::move(content))));
    }
    return {};
}

Result<> add_document(zip::Writer& archive, HomeEntry document) {
    auto content = TRY(read_bytes(TRY(home_path(document))));
    if (document == HomeEntry::Settings) content = TRY(settings_without_webdav(content));
    return archive.add(text_of(document), content);
}

Result<> write_archive(path const& target, Wait const& wait) {
    auto file = TRY(create_new_file(target));
    zip::Writer archive([&](std::string_view bytes) { return write_all(file.get(), bytes); });
    TRY(add_profile_files(archive, wait));
    TRY(add_document(archive, HomeEntry::BaseConfig));
    TRY(add_document(archive, HomeEntry::Settings));
    if (std::error_code unknown; exists(TRY(dns_config_path()), unknown))
        TRY(add_document(archive, HomeEntry::DnsConfig));
    TRY(add_document(archive, HomeEntry::ProfileList));
    TRY(archive.finish());
    return flush_and_close(file);
}

// The backup folder may be a link to another volume. The source goes with its scratch folder.
Result<> move_backup_file(path const& from, path const& to) {
    if (rename(from.c_str(), to.c_str()) == 0) return {};
    log_warn(LogCategory::Backup, "Failed to rename backup file directly, fallback to copy/remove: {}",
             SystemError().message());
    auto copied = copy_file_atomically(from, to, IfTaken::replace);
    if (!copied) return fail("Failed to copy backup file: {}", copied.failure().full());
    return {};
}

}  // namespace

Result<BackupArchive> create_backup_archive(Wait const& wait) {
    BackupArchive archive{
        fmt::format("linux-backup-{:%Y-%m-%d_%H-%M-%S}.zip", fmt::localtime(std::time(nullptr))),
        TRY(ScratchFolder::create())};
    TRY(write_archive(archive.path(), wait));
    return archive;
}

Result<std::string> store_local_backup(std::function<std::string(std::string)> const& name_for,
                                       Wait const& wait) {
    auto archive = create_backup_archive(wait);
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
Result<std::string> settings_without_webdav(std::string_view yaml) {
    auto settings = TRY(json_form(TRY(read_yaml(yaml))));
    if (auto* root = settings.mapping())
        for (auto const* key : {"webdav_url", "webdav_username", "webdav_password"})
            root->remove_in_order(key);
    return write_yaml(settings);
}

}  // namespace tolmo
