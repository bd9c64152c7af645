// The archives in the local backup folder. A `filename` that is a path counts as a file that isn't there.
//
//     TRY(create_local_backup(config, wait));
//     for (auto const& backup : TRY(list_local_backup(wait))) …
#pragma once

#include <filesystem>

#include "base/wait.h"
#include "data/record.h"

namespace tolmo {

class Config;

struct LocalBackupFile {
    Text filename;
    Text path;
    Text last_modified;  // RFC 3339, in UTC
    std::uint64_t content_length;

    static constexpr auto fields = std::array{
        field<&LocalBackupFile::filename>(),
        field<&LocalBackupFile::path>(),
        field<&LocalBackupFile::last_modified>(),
        field<&LocalBackupFile::content_length>(),
    };
};

Result<> create_local_backup(Config& config, Wait const& wait);
// Every regular file there, by descending name.
Result<std::vector<LocalBackupFile>> list_local_backup(Wait const& wait);
// A missing file is no failure.
Result<> delete_local_backup(Wait const& wait, std::string const& filename);

// Neither looks into the archive. An import keeps the file's name, returns it, and replaces nothing.
Result<std::string> import_local_backup(Wait const& wait, std::string const& source);
Result<> export_local_backup(Wait const& wait, std::string const& filename, std::string const& destination);

// Fails with "Backup file not found: …".
Result<std::filesystem::path> find_local_backup(std::string const& filename);

}  // namespace tolmo
