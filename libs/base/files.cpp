/*
 * Reads whole files, and saves, creates, copies or moves files by giving finished content its name
 * in one step. Saving, creating and copying first fill a Draft, a temporary file in the target's
 * own folder, since rename() and link() work only within one volume. The draft is flushed and
 * closed before the target's name is given to it; if a step fails, its destructor deletes it.
 * Reading and copying open their source through open_to_read(), which turns away folders, pipes
 * and oversized files.
 */
#include "base/files.h"

#include <algorithm>
#include <climits>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/descriptor.h"
#include "base/file_writing.h"
#include "base/random.h"
#include "base/system_error.h"
#include "base/user_file.h"
#include "base/utf8.h"

namespace tolmo {

namespace {

using std::filesystem::path;

// The new content until it takes the target's place. Removed if it never does.
struct Draft {
    path name;
    Descriptor file;
    // True once rename() has used up the name, or after a move: then there is nothing to delete.
    bool in_place = false;

    Draft(path name, Descriptor file) : name(std::move(name)), file(std::move(file)) {}
    Draft(Draft&& other) noexcept
        : name(std::move(other.name)),
          file(std::move(other.file)),
          in_place(std::exchange(other.in_place, true)) {}
    ~Draft() {
        if (!in_place) unlink(name.c_str());
    }
};

// The start of a file's name that leaves room for an extension of a draft. Cut between characters.
std::string short_stem(path const& file) {
    // The draft's extension takes at most 5 + 10 + 1 + 21 = 37 bytes with a ten-digit process id,
    // which fits in the 40.
    constexpr std::size_t longest = NAME_MAX - 40;
    auto stem = file.stem().string();
    if (stem.size() <= longest) return stem;
    // `end` is the first byte cut off. If it continues a character (10xxxxxx), the cut moves back
    // to where that begins: for a character at bytes 214 to 216, from 215 to 214.
    auto end = longest;
    while (end > 0 && (stem[end] & 0xC0) == 0x80) --end;
    return stem.substr(0, end);
}

Result<Draft> create_beside(path const& target) {
    constexpr std::string_view alphabet = "_-0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    for (;;) {
        auto const name = target.parent_path() / fmt::format("{}.tmp-{}-{}", short_stem(target), getpid(),
                                                             random_text(21, alphabet));
        auto file = create_new_file(name);
        if (file) return Draft(std::move(name), file.take());
        if (is_system_error(file.failure(), EEXIST)) continue;
        return file.failure().context(
            fmt::format("failed to create temporary file \"{}\" for \"{}\"", shown(name), shown(target)));
    }
}

Result<> write_content(int file, std::string_view content, std::string_view header) {
    if (!header.empty()) {
        TRY(write_all(file, header));
        TRY(write_all(file, "\n\n"));
    }
    return write_all(file, content);
}

Result<Draft> write_beside(path const& target, std::string_view content, SaveOptions options) {
    auto draft = TRY(create_beside(target));
    TRY(write_content(draft.file.get(), content, options.header)
            .context("failed to write temporary file for \"{}\"", shown(target)));
    // Must come before the caller gives the file its final name: otherwise a power cut could leave
    // that name on content that never reached the disk.
    TRY(flush_and_close(draft.file, options.lasting)
            .context("failed to flush temporary file for \"{}\"", shown(target)));
    return draft;
}

// Gives the new file the permissions of the one that it will replace. Its owner can always read it: others would be lost.
Result<> keep_permissions(path const& target, Draft const& draft) {
    struct stat old = {};
    // lstat() looks at a symbolic link itself. That isn't a regular file, so its replacement keeps
    // the draft's 0600, as a new file does (ENOENT).
    if (lstat(target.c_str(), &old) != 0) {
        if (errno == ENOENT) return {};
        return SystemError().context("failed to inspect file \"{}\"", shown(target));
    }
    // The mask drops the file type. 0640 stays 0640, and 0040 becomes 0440.
    if (S_ISREG(old.st_mode) && chmod(draft.name.c_str(), (old.st_mode & 07777) | S_IRUSR) != 0)
        return SystemError().context("failed to preserve permissions for \"{}\"", shown(target));
    return {};
}

// Sparse files can claim any size, and take none of the disk.
constexpr off_t too_large = 512 << 20;

struct OpenFile {
    Descriptor descriptor;
    std::size_t size;  // 0 if the system doesn't know it
};

// Without O_NONBLOCK, opening a named pipe would wait for its writer.
Result<OpenFile> open_to_read(path const& name) {
    Descriptor file(open(name.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status = {};
    if (!file || fstat(file.get(), &status) != 0) return SystemError();
    if (S_ISDIR(status.st_mode)) return SystemError{EISDIR};
    if (!S_ISREG(status.st_mode)) return fail("not a regular file");
    if (status.st_size >= too_large) return SystemError{EFBIG};
    return OpenFile{std::move(file), static_cast<std::size_t>(status.st_size)};
}

}  // namespace

Result<std::string> read_bytes(path const& name) {
    auto const file = TRY(open_to_read(name));
    std::string content;
    // For a file of 100 bytes, room is 101: the first read gets 100, the second 0, which ends the
    // loop. If the size is reported as 0, the room grows from 1 to 2, 4, 8 and so on for as long
    // as the reads fill it.
    for (ssize_t count = 1; count > 0;) {
        auto const size = content.size();
        auto const room =
            size > file.size ? 2 * size : file.size + 1;  // one more, to meet the end without growing
        content.resize_and_overwrite(room, [&](char* text, std::size_t) {
            do count = read(file.descriptor.get(), text + size, room - size);
            while (count < 0 && errno == EINTR);
            return size + std::max<ssize_t>(count, 0);
        });
        if (count < 0) return SystemError();
    }
    return content;
}

Result<std::string> read_text(path const& name) {
    auto text = TRY(read_bytes(name));
    TRY(require_utf8(text));
    return text;
}

bool is_missing(path const& file) {
    std::error_code error;
    // Doesn't follow links, so a link that leads nowhere counts as there.
    return symlink_status(file, error).type() == std::filesystem::file_type::not_found;
}

Result<path> canonical_path(path const& name) {
    std::error_code error;
    auto canonical = std::filesystem::canonical(name, error);
    if (error) return SystemError{error.value()};
    return canonical;
}

Result<FileStamp> stamp_of(path const& file) {
    struct stat status{};
    if (stat(file.c_str(), &status) != 0) return SystemError();
    return FileStamp{status.st_size, status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

Result<> save_file_atomically(path const& target, std::string_view content, SaveOptions options) {
    auto draft = TRY(write_beside(target, content, options));
    TRY(keep_permissions(target, draft));
    // The rename is handed over as a callback. Until it has succeeded, in_place stays false and
    // leaving this function deletes the draft.
    return replace_user_file(target, options.header, content, [&]() -> Result<> {
        if (rename(draft.name.c_str(), target.c_str()) != 0)
            return SystemError().context("failed to replace file \"{}\"", shown(target));
        draft.in_place = true;
        return {};
    });
}

Result<bool> create_file_atomically(path const& target, std::string_view content, SaveOptions options) {
    auto draft = TRY(write_beside(target, content, options));
    // A hard link, unlike a rename, never replaces anything.
    if (link(draft.name.c_str(), target.c_str()) == 0) return true;
    // The name was taken first. As after success, the draft's own name is deleted on return, which
    // leaves the target alone.
    if (errno == EEXIST) return false;
    return SystemError().context("failed to create file \"{}\"", shown(target));
}

Result<> copy_file_atomically(path const& source, path const& target, IfTaken if_taken) {
    auto const from = TRY(open_to_read(source));
    auto draft = TRY(create_beside(target));
    std::string buffer(256 << 10, '\0');
    // 0 is the end of the file. An error gives -1, which enters the loop and is returned there;
    // EINTR is retried.
    while (auto count = TEMP_FAILURE_RETRY(read(from.descriptor.get(), buffer.data(), buffer.size()))) {
        if (count < 0) return SystemError();
        TRY(write_all(draft.file.get(), {buffer.data(), static_cast<std::size_t>(count)}));
    }
    TRY(flush_and_close(draft.file));

    if (if_taken == IfTaken::fail) {
        if (link(draft.name.c_str(), target.c_str()) != 0) return SystemError();
        return {};
    }
    if (rename(draft.name.c_str(), target.c_str()) != 0) return SystemError();
    draft.in_place = true;
    return {};
}

Result<> move_file(path const& source, path const& target) {
    if (rename(source.c_str(), target.c_str()) == 0) return {};
    // EXDEV means another volume, where only a copy works. The source goes last, once the copy is
    // flushed and in place; if it can't be removed, both files remain.
    if (errno != EXDEV) return SystemError();
    TRY(copy_file_atomically(source, target, IfTaken::replace));
    return unlink(source.c_str()) == 0 ? Result<>() : SystemError();
}

Result<> link_or_copy(path const& source, path const& target) {
    // With AT_SYMLINK_FOLLOW, the new name is given to the file behind a symbolic link, not to the
    // link.
    if (linkat(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), AT_SYMLINK_FOLLOW) == 0) return {};
    std::error_code failed;
    // A hard link shares the time of change that a FileStamp compares; a copy has to be given it.
    auto const changed = last_write_time(source, failed);
    if (!failed) copy_file(source, target, failed);
    if (!failed) last_write_time(target, changed, failed);
    if (failed) return SystemError(failed.value());
    return {};
}

Result<path> path_inside(path const& folder, std::string_view name) {
    std::string text(name);
    std::ranges::replace(text, '\\', '/');
    path inside;
    for (auto const& part : path(text)) {
        // ".." is refused even where it would stay inside, as in "a/../b". The root of "/etc/x" is
        // a part of its own and absolute. A zero byte would end the name early in system calls.
        if (part == ".." || part.is_absolute() || part.string().find('\0') != std::string::npos)
            return fail("\"{}\" leads out of its folder", repair_utf8(name));
        // Drops "." and the empty part after a final slash: "a\.\b/" becomes "a/b".
        if (!part.empty() && part != ".") inside /= part;
    }
    if (inside.empty()) return fail("\"{}\" names no file", repair_utf8(name));
    return folder / inside;
}

std::string shown(path const& name) { return repair_utf8(name.native()); }

}  // namespace tolmo
