// The backup archive: a ZIP file with the profiles' files, the three documents of the store and the DNS
// settings. It never holds the WebDAV address or login.
//
//     auto archive = TRY(create_backup_archive(config, wait));      // gone with this object
//     auto name = TRY(store_local_backup(config, std::identity(), wait));
//
// The files are those of one moment, for which a change of the profiles or settings that is under way is waited for.
#pragma once

#include <functional>

#include "config/config.h"
#include "core/backup/scratch_folder.h"
#include "data/lenient_yaml.h"

namespace tolmo {

// The most that an archive may unpack to.
inline constexpr std::uint64_t largest_backup = 1 << 30;
inline constexpr std::uint64_t largest_document = 64 << 20;
// Fails if a restore would refuse to read this document, by its name in the archive.
Result<> require_readable_size(std::string_view name, std::string_view yaml);

struct BackupArchive {
    std::string file_name;  // "linux-backup-2025-03-01_14-05-09.zip", in local time
    ScratchFolder folder;

    std::filesystem::path path() const { return folder.path() / file_name; }
};

Result<BackupArchive> create_backup_archive(Config& config, Wait const& wait);

// Builds an archive and moves it into the local backup folder, replacing a file of its name. Returns that name.
Result<std::string> store_local_backup(Config& config,
                                       std::function<std::string(std::string)> const& name_for,
                                       Wait const& wait);

// The text of a settings file without its WebDAV keys and without entries that aren't valid YAML.
Result<std::string> settings_without_webdav(std::string_view yaml, std::vector<LostValue>& lost);

}  // namespace tolmo
