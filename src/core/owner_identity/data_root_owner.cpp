/*
 * Detects data folders that belong to someone other than the effective user and replaces them with
 * a copy that is the user's own. The repair copies the folder into a sibling, swaps the two names,
 * then deletes what now bears the sibling's name. An original that can't be deleted keeps that
 * name, made of a fixed mark and the process ID, by which a later cleanup finds it. A separate
 * check stops root before it writes in another user's folders.
 */
#include "core/owner_identity/data_root_owner.h"

#include <algorithm>
#include <cstdio>

#include <fcntl.h>
#include <sys/stat.h>

#include "base/descriptor.h"
#include "base/files.h"
#include "base/folder.h"
#include "base/number.h"
#include "base/system_error.h"
#include "brask-tolmo-logging/log.h"
#include "platform/folders.h"
#include "utils/dirs.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

namespace fs = std::filesystem;
using fs::path;

// The copy skips these names, and the last step of the repair deletes those that are another
// user's.
std::array<std::string_view, 3> private_files() {
    using enum HomeEntry;
    return {text_of(OwnerToken), text_of(InstanceRecord), text_of(InstanceLock)};
}

// Whether the folder or file there, as `kind` says, is the current user's. A link is neither.
Result<bool> is_ours(path const& entry, mode_t kind) {
    struct stat status = {};
    if (lstat(entry.c_str(), &status) != 0) return SystemError().context("failed to open {}", shown(entry));
    if ((status.st_mode & S_IFMT) != kind)
        return fail("{} is not the kind of object the owner repair expects", shown(entry));
    return status.st_uid == geteuid();
}

constexpr std::string_view old_root_mark = ".stale-";

// A missing folder is judged by its nearest existing ancestor, since it would be created there. If
// stat() fails, the folder counts as not foreign.
bool is_foreign(path folder) {
    while (is_missing(folder) && folder.has_relative_path()) folder = folder.parent_path();
    struct stat status = {};
    return stat(folder.c_str(), &status) == 0 && status.st_uid != geteuid();
}

// Files keep their times and links stay links. Sockets and the like hold nothing to keep.
Result<> copy_entry(path const& from, path const& to) {
    std::error_code error;
    auto const status = symlink_status(from, error);
    if (is_directory(status)) {
        TRY(make_private_folder(to));
        for (auto const& entry : TRY(list_folder(from))) TRY(copy_entry(entry, to / entry.filename()));
    } else if (is_symlink(status)) {
        copy_symlink(from, to, error);
    } else if (is_regular_file(status) && copy_file(from, to, error)) {
        // copy_file() leaves the copy with the time of copying, so the original's time is read and
        // set afterwards.
        auto const written = last_write_time(from, error);
        if (!error) last_write_time(to, written, error);
    }
    if (error) return SystemError(error.value());
    return {};
}

Result<> copy_and_exchange(path const& root, path const& copy) {
    // Only names at the top level are left out. A file of the same name in a subfolder is copied.
    for (auto const& entry : TRY(list_folder(root).context("failed to read the stale application data root")))
        if (auto const name = entry.filename(); std::ranges::count(private_files(), name.native()) == 0)
            TRY(copy_entry(entry, copy / name)
                    .context("failed to move {} into the recreated root", shown(name)));

    // The copy must be on the disk before the original is deleted.
    Descriptor const folder(open(copy.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // The exchange swaps both names in one step, so the root's name always leads to a complete
    // folder: the original before it, the copy after it. If an earlier call fails, the swap is not
    // tried.
    if (!folder || syncfs(folder.get()) != 0 ||
        renameat2(AT_FDCWD, copy.c_str(), AT_FDCWD, root.c_str(), RENAME_EXCHANGE) != 0)
        return SystemError().context("failed to set the application data root aside");
    return {};
}

// A user can't move entries out of a foreign folder, so they are copied.
Result<> rebuild_app_data_root(path const& root) {
    if (!root.has_relative_path()) return fail("application data root has no parent");
    log_warn(LogCategory::Setup, "应用数据目录 {} 的所有者不是当前用户，重建目录", shown(root));
    path const stale = fmt::format("{}{}{}", root.native(), old_root_mark, getpid());
    // mkdir() also fails if the name is taken, so a leftover of an earlier process with the same
    // ID ends the repair instead of being mixed with the copy.
    if (mkdir(stale.c_str(), 0700) != 0)
        return SystemError().context("failed to recreate the application data root");

    // The result is kept rather than returned at once, because the sibling has to be cleaned up
    // after a failure too.
    auto const rebuilt = copy_and_exchange(root, stale);
    std::error_code error;
    remove_all(stale, error);  // the original, or after a failure the partial copy
    if (error) log_warn(LogCategory::Setup, "旧数据目录 {} 未能清理: {}", shown(stale), error.message());
    if (rebuilt) log_info(LogCategory::Setup, "已重建应用数据目录");
    return rebuilt;
}

Result<> discard_foreign_private_files(path const& root) {
    for (auto const name : private_files()) {
        auto const ours = is_ours(root / name, S_IFREG);
        // A file that is the user's own or missing needs nothing. If the lock can't be examined or
        // isn't a regular file, the repair ends; the other two are unlinked even then.
        if (ours ? *ours : is_system_error(ours.failure(), ENOENT)) continue;
        if (!ours && name == text_of(HomeEntry::InstanceLock)) return ours.failure();
        if (unlink((root / name).c_str()) != 0)
            return SystemError().context("failed to drop the stale {}", name);
        log_info(LogCategory::Setup, "已丢弃属于其它账户的 {}", name);
    }
    return {};
}

}  // namespace

Result<> refuse_root_in_foreign_home() {
    if (geteuid() != 0) return {};
    for (auto const& folder : {app_home_dir(), config_root(), cache_root()})
        if (folder && is_foreign(*folder))
            return fail(
                "\"{}\" belongs to another user, who could no longer open the files that root leaves there. "
                "Start the program without sudo.",
                shown(*folder));
    return {};
}

Result<> ensure_app_data_root_owner(path const& data_root) {
    TRY(make_private_folder(data_root).context(
        "failed to create the application data root before owner repair"));
    // is_ours() refuses links, so a data root that is reached through one has to be resolved
    // first. The rebuild then replaces the real folder and leaves the link as it is.
    auto const root =
        TRY(canonical_path(data_root).context("failed to canonicalize the application data root"));
    if (!TRY(is_ours(root, S_IFDIR))) TRY(rebuild_app_data_root(root));
    return discard_foreign_private_files(root);
}

// A repair under way in another process has its copy under such a name, so this must not run
// beside one. If the root or its parent can't be read, the result is empty, as if nothing were
// left.
std::vector<path> remove_old_data_roots(path const& data_root) {
    auto const root = canonical_path(data_root);
    auto const siblings = root ? list_folder(root->parent_path()) : root.failure();
    std::vector<path> left;
    if (!siblings) return left;
    // For a root named data, data.stale-4242 is deleted and data.stale-mine is kept.
    auto const prefix = root->native() + std::string(old_root_mark);
    for (auto const& folder : *siblings) {
        // The number at the end tells these folders from one to which the user has given a similar name.
        if (!folder.native().starts_with(prefix) ||
            !parse_decimal<unsigned>(folder.native().substr(prefix.size())))
            continue;
        std::error_code failed;
        remove_all(folder, failed);
        if (failed) left.push_back(folder);
    }
    return left;
}

}  // namespace tolmo
