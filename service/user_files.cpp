#include "service/user_files.h"

#include <algorithm>

#include <dirent.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/mount.h>
#include <sys/syscall.h>

#include "base/file_writing.h"
#include "base/folder.h"
#include "base/system_error.h"
#include "brask-tolmo-service-ipc/registration.h"

namespace tolmo::service {

namespace {

using std::filesystem::path;

// Always the same, so that what a killed service has left goes with the next write.
constexpr char draft[] = ".brask-tolmo-draft";
constexpr std::size_t piece_size = 1 << 20;

// Finds the file without opening it. /proc's links are refused: they would lead into the service itself.
Result<Descriptor> locate(int folder, std::string const& name, std::uint64_t flags, std::uint64_t resolve) {
    if (name.contains('\0')) return ForbiddenPath{name, "is not a path"};
    open_how how{.flags = flags | O_PATH | O_CLOEXEC, .mode = 0, .resolve = resolve | RESOLVE_NO_MAGICLINKS};
    Descriptor found(static_cast<int>(syscall(SYS_openat2, folder, name.c_str(), &how, sizeof how)));
    if (found) return found;
    if (errno == EXDEV || errno == ELOOP) return ForbiddenPath{name, "leads out of its folder"};
    return SystemError();
}

Result<Descriptor> locate_absolute(path const& name, std::uint64_t flags) {
    if (!name.is_absolute()) return ForbiddenPath{name, "is not absolute"};
    return locate(AT_FDCWD, name, flags, 0);
}

// Closing any descriptor of the pid file would release the service's lock on it.
bool is_pid_file(struct stat const& file) {
    struct stat ours{};
    return stat(service_pid_file().c_str(), &ours) == 0 && ours.st_dev == file.st_dev &&
           ours.st_ino == file.st_ino;
}

Result<OpenFile> open_located(Descriptor const& found, std::string const& name) {
    OpenFile file{};
    if (fstat(found.get(), &file.status) != 0) return SystemError();
    if (!S_ISREG(file.status.st_mode)) return ForbiddenPath{name, "is not a regular file"};
    if (is_pid_file(file.status)) return ForbiddenPath{name, "belongs to the service"};
    // Opens the very file that was judged, whatever its name leads to by now. With O_NONBLOCK, this doesn't wait for a
    // user's process that holds a lease on the file.
    file.descriptor = Descriptor(
        open(fmt::format("/proc/self/fd/{}", found.get()).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file.descriptor) return SystemError();
    return file;
}

Result<> check_name(path const& name) {
    auto const is_odd = [](path const& part) { return part.empty() || part == "." || part == ".."; };
    if (name.empty() || name.is_absolute() || name.native().contains('\0') ||
        std::ranges::any_of(name, is_odd))
        return ForbiddenPath{name, "is not a plain relative path"};
    return {};
}

Result<> remove_anything(int folder, std::string const& name) {
    return remove_at_any_depth(fmt::format("/proc/self/fd/{}/{}", folder, name));
}

bool exists(int folder, std::string const& name) {
    return faccessat(folder, name.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0;
}

// Users may mount file systems of their own at their files and folders, which then can't be removed.
void unmount_all(int folder, std::string const& name) {
    auto const place = fmt::format("/proc/self/fd/{}/{}", folder, name);
    while (umount2(place.c_str(), MNT_DETACH | UMOUNT_NOFOLLOW) == 0) continue;
}

// For anything but a folder. The user must have no access to `folder` any more.
bool remove_users_file(int folder, char const* name) {
    if (unlinkat(folder, name, 0) == 0) return true;
    unmount_all(folder, name);
    return unlinkat(folder, name, 0) == 0;
}

}  // namespace

Result<std::string> OpenFile::read(std::uint64_t offset, std::size_t most) const {
    std::string bytes(offset < size() ? std::min<std::uint64_t>(most, size() - offset) : 0, '\0');
    std::size_t filled = 0;
    while (filled < bytes.size()) {
        auto const count = TEMP_FAILURE_RETRY(
            pread(descriptor.get(), bytes.data() + filled, bytes.size() - filled, offset + filled));
        if (count < 0) return SystemError();
        if (count == 0) break;
        filled += count;
    }
    bytes.resize(filled);
    return bytes;
}

Result<> OpenFile::for_each_piece(std::function<Result<>(std::string_view)> const& take) const {
    for (std::uint64_t offset = 0; offset < size(); offset += piece_size)
        TRY(take(TRY(read(offset, piece_size))));
    return {};
}

Result<std::string> OpenFile::read_all(std::size_t limit) const {
    if (size() > limit) return SystemError(EFBIG);
    return read(0, limit);
}

std::string OpenFile::version() const {
    return fmt::format("{} {} {} {}.{}", status.st_dev, status.st_ino, size(), status.st_ctim.tv_sec,
                       status.st_ctim.tv_nsec);
}

bool is_absent(Failure const& failure) {
    return is_system_error(failure, ENOENT) || is_system_error(failure, ENOTDIR);
}

Result<OpenFile> open_regular_file(UserRights const&, path const& file) {
    return open_located(TRY(locate_absolute(file, 0)), file);
}

Result<> remove_users_folder(path const& folder, Wait const& wait) {
    Descriptor const above(::open(folder.parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!above) return SystemError();
    // Folders within are moved up, so that no depth matters.
    std::vector<std::string> waiting{folder.filename()};
    unmount_all(above.get(), waiting.front());
    // An uninstaller that was killed has left some such names.
    auto free_name = [&, number = 0]() mutable {
        for (;; ++number)
            if (auto name = fmt::format("{}.removed-{}", folder.filename().native(), number);
                !exists(above.get(), name))
                return name;
    };
    while (!waiting.empty()) {
        if (wait.ended()) return wait.failure().context("a user keeps creating folders");
        auto const name = std::move(waiting.back());
        waiting.pop_back();
        // Taken from the user before it is listed, so that nothing is added later.
        int const opened = openat(above.get(), name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        if (opened < 0 && errno == ENOENT) continue;
        if (opened < 0 || fchown(opened, 0, 0) != 0 || fchmod(opened, 0700) != 0) return SystemError();
        std::unique_ptr<DIR, int (*)(DIR*)> const list(fdopendir(opened), closedir);
        while (auto const* entry = readdir(list.get())) {
            std::string_view const inner = entry->d_name;
            if (inner == "." || inner == ".." || remove_users_file(opened, entry->d_name)) continue;
            waiting.push_back(free_name());
            if (renameat(opened, entry->d_name, above.get(), waiting.back().c_str()) != 0)
                return SystemError();
        }
        if (unlinkat(above.get(), name.c_str(), AT_REMOVEDIR) != 0) return SystemError();
    }
    return {};
}

Result<UserFolder> UserFolder::open(UserRights const&, path const& folder) {
    auto found = TRY(locate_absolute(folder, O_DIRECTORY));
    struct stat status{};
    if (fstat(found.get(), &status) != 0) return SystemError();
    return UserFolder(std::move(found), status.st_uid);
}

Result<OpenFile> UserFolder::open_file(std::string const& name) const {
    TRY(check_name(name));
    return open_located(TRY(locate(folder_.get(), name, 0, RESOLVE_BENEATH)), name);
}

Result<Descriptor> UserFolder::open_parent(std::string const& name, bool create) const {
    TRY(check_name(name));
    path so_far = ".";
    auto parent = TRY(locate(folder_.get(), so_far, O_DIRECTORY, RESOLVE_BENEATH));
    for (auto const& part : path(name).parent_path()) {
        so_far /= part;
        auto next = locate(folder_.get(), so_far, O_DIRECTORY, RESOLVE_BENEATH);
        if (!next && create && is_absent(next.failure())) {
            unlinkat(parent.get(), part.c_str(), 0);  // a file in the folder's place
            if (mkdirat(parent.get(), part.c_str(), 0700) != 0) return SystemError();
            next = locate(folder_.get(), so_far, O_DIRECTORY, RESOLVE_BENEATH);
        }
        if (!next) return next.failure();
        parent = next.take();
    }
    return parent;
}

Result<Descriptor> UserFolder::make_room(std::string const& name) const {
    auto parent = TRY(open_parent(name, true));
    auto const file = path(name).filename().native();
    if (locate(parent.get(), file, O_DIRECTORY | O_NOFOLLOW, RESOLVE_BENEATH))
        TRY(remove_anything(parent.get(), file));
    return parent;
}

Result<> UserFolder::check_destination(std::string const& name) const {
    if (auto parent = open_parent(name, false); !parent && parent.failure().find<ForbiddenPath>())
        return parent.failure();
    return {};
}

Result<> UserFolder::replace(std::string const& name, std::function<Result<>(int file)> const& fill) const {
    auto const parent = TRY(make_room(name));
    unlinkat(folder_.get(), draft, 0);
    Descriptor const file(openat(folder_.get(), draft, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!file) return SystemError();
    auto done = fill(file.get());
    if (done && (fsync(file.get()) != 0 ||
                 renameat(folder_.get(), draft, parent.get(), path(name).filename().c_str()) != 0))
        done = SystemError();
    if (!done) unlinkat(folder_.get(), draft, 0);
    return done;
}

Result<> UserFolder::write(std::string const& name, std::string_view content) const {
    return replace(name, [&](int file) { return write_all(file, content); });
}

Result<> UserFolder::write(std::string const& name, OpenFile const& source) const {
    return replace(name, [&](int file) -> Result<> {
        TRY(source.for_each_piece([&](std::string_view piece) { return write_all(file, piece); }));
        timespec const times[] = {source.status.st_atim, source.status.st_mtim};
        if (futimens(file, times) != 0) return SystemError();
        return {};
    });
}

Result<> UserFolder::remove(std::string const& name) const {
    auto const parent = open_parent(name, false);
    if (!parent && is_absent(parent.failure())) return {};
    if (!parent) return parent.failure();
    return remove_anything(parent->get(), path(name).filename());
}

}  // namespace tolmo::service
