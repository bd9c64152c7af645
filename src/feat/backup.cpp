/*
 * Lists, deletes and copies archives in the local backup folder, and leaves the making of a new
 * one to store_local_backup. The names for a deletion or an export go through find_local_backup,
 * which looks at the disk only for a bare file name. An import checks its target name the same
 * way. No lock is taken here, so a file can come or go between a check and its use.
 */
#include "feat/backup.h"

#include <fmt/chrono.h>
#include <sys/stat.h>

#include "base/ascii_lower.h"
#include "base/files.h"
#include "base/folder.h"
#include "base/system_error.h"
#include "base/utf8.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "core/backup/archive.h"
#include "tracing-marlow/span.h"
#include "utils/dirs.h"

namespace tolmo {

using std::filesystem::path;

namespace {

// With 0, 3, 6 or 9 digits for the fraction: the fewest that hold it. The format ends with the year 9999, and some
// file systems keep later times.
std::string rfc3339(timespec time) {
    constexpr std::time_t year_0 = -62'167'219'200, end_of_9999 = 253'402'300'799;
    // 120'000'000 ns gives ".120000000", then ".120". Zero shrinks to a lone ".", which ends the
    // loop and is left out below.
    auto fraction = fmt::format(".{:09}", time.tv_nsec);
    while (fraction.ends_with("000")) fraction.resize(fraction.size() - 3);
    return fmt::format("{:%Y-%m-%dT%H:%M:%S}{}+00:00",
                       fmt::gmtime(std::clamp(time.tv_sec, year_0, end_of_9999)),
                       fraction == "." ? "" : fraction);
}

// An error, as for a folder that can't be searched, counts as absent. Links are followed, so one
// that leads nowhere is absent too.
bool is_there(path const& file) {
    std::error_code unknown;
    return exists(file, unknown);
}

Failure not_found(std::string_view name) { return fail("Backup file not found: {}", name); }

}  // namespace

Result<path> find_local_backup(std::string const& filename) {
    auto file = TRY(local_backup_dir()) / filename;
    // The name is checked first: joined to the folder, an absolute path would replace it, and ".."
    // would lead out of it.
    if (!is_bare_file_name(filename) || !is_there(file)) return not_found(filename);
    return file;
}

Result<> create_local_backup(Config& config, Wait const& wait) {
    TRY(store_local_backup(config, std::identity(), wait));
    return {};
}

Result<std::vector<LocalBackupFile>> list_local_backup(Wait const&) {
    auto files = TRY(list_folder(TRY(local_backup_dir())));
    std::ranges::sort(files, std::greater());
    std::vector<LocalBackupFile> backups;
    for (auto const& file : files) {
        struct stat status{};
        // A file that vanished since the folder was read leaves `status` zeroed, so it fails the
        // S_ISREG test and is skipped. A symbolic link isn't followed and is skipped as well.
        if (lstat(file.c_str(), &status) != 0 && errno != ENOENT) return SystemError();
        auto const name = file.filename().string();
        if (S_ISREG(status.st_mode) && !find_invalid_utf8(name))
            backups.push_back(
                {name, shown(file), rfc3339(status.st_mtim), static_cast<std::uint64_t>(status.st_size)});
    }
    return backups;
}

Result<> delete_local_backup(Wait const&, std::string const& filename) {
    // Without this, a folder that can't be determined would pass for a missing file below, and the
    // deletion would seem to succeed.
    TRY(local_backup_dir());
    if (auto file = find_local_backup(filename)) return remove_file_if_exists(*file);
    log_debug(LogCategory::Backup, "Local backup file not found: {}", filename);
    return {};
}

Result<std::string> import_local_backup(Wait const&, std::string const& source) {
    Span span("import_local_backup");
    span.record("source", source);
    path const from = source;
    // System calls end a path at its first NUL, so they would look at another file than the one
    // named.
    if (source.contains('\0') || !is_there(from)) return not_found(source);
    if (std::error_code unknown; !is_regular_file(from, unknown))
        return fail("Backup path is not a file: {}", source);
    if (ascii_lower(from.extension().string()) != ".zip") return fail("Only .zip backup files are supported");
    auto const name = from.filename().string();
    if (!is_bare_file_name(name)) return fail("Invalid backup file name");

    auto const target = TRY(local_backup_dir()) / name;
    // A file that is in the folder already counts as imported; the next check would report it as a
    // name that is taken.
    if (target == from) return name;
    // The early check spares a useless copy. IfTaken::fail covers a file that appears after it,
    // and both end in EEXIST and so in one message.
    auto const copied =
        is_there(target) ? SystemError{EEXIST} : copy_file_atomically(from, target, IfTaken::fail);
    if (copied) return name;
    if (is_system_error(copied.failure(), EEXIST)) return fail("Backup file already exists: {}", name);
    return retold(copied.failure(), "Failed to import backup file: {}", copied.failure().full());
}

Result<> export_local_backup(Wait const&, std::string const& filename, std::string const& destination) {
    Span span("export_local_backup");
    span.record("filename", filename);
    span.record("destination", destination);
    auto const source = TRY(find_local_backup(filename));
    path const target = destination;
    std::error_code failed;
    // The copy would take the place of a device or a pipe.
    if (auto const there = status(target, failed); exists(there) && !is_regular_file(there))
        return fail("Failed to export backup file: {} is not a regular file", destination);
    // For a target that doesn't exist yet, status() can leave an error here. With a bare "b.zip"
    // no folder is created, so that old error would be returned.
    failed.clear();
    if (target.has_parent_path()) create_directories(target.parent_path(), failed);
    if (failed) return SystemError{failed.value()};
    auto const copied = copy_file_atomically(source, target, IfTaken::replace);
    if (!copied) return retold(copied.failure(), "Failed to export backup file: {}", copied.failure().full());
    return {};
}

}  // namespace tolmo
