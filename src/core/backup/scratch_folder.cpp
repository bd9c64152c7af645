/*
 * Creates scratch folders under one common parent and removes them with their owners, the parent
 * going with the last.
 */
#include "core/backup/scratch_folder.h"

#include <mutex>

#include <unistd.h>

#include "base/files.h"
#include "base/system_error.h"
#include "brask-tolmo-logging/log.h"
#include "platform/folders.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

// The common parent exists only while it holds a scratch folder; this guards its creation and removal.
std::mutex parent_mutex;

void remove_tree(std::filesystem::path const& folder) {
    std::error_code failed;
    remove_all(folder, failed);
    if (failed)
        log_warn(LogCategory::Backup, "Failed to remove temp file: {}: {}", shown(folder), failed.message());
}

}  // namespace

Result<ScratchFolder> ScratchFolder::create() {
    auto const parent = TRY(home_path(HomeEntry::BackupStaging));
    // Held until the new folder exists, or another thread's destructor could remove the still
    // empty parent in between.
    std::lock_guard guard(parent_mutex);
    TRY(make_private_folder(parent));
    auto name = (parent / "XXXXXX").string();
    if (!mkdtemp(name.data())) return SystemError();
    return ScratchFolder(name);
}

ScratchFolder::~ScratchFolder() {
    // A folder that was moved from has an empty path and owns nothing.
    if (path_.empty()) return;
    remove_tree(path_);
    std::lock_guard guard(parent_mutex);
    // rmdir() fails on a folder that isn't empty, which keeps the parent while other scratch
    // folders are in it.
    rmdir(path_.parent_path().c_str());
}

void ScratchFolder::remove_leftovers() {
    if (auto parent = home_path(HomeEntry::BackupStaging)) remove_tree(*parent);
}

}  // namespace tolmo
