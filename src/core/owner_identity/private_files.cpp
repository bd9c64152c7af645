/*
 * Opens each file before examining it, so that kind, owner and permissions are those of the file
 * in use, whatever happens to its name meanwhile. Private files that others can access are
 * refused, whereas the lock file and the token are restricted to their owner. The token is read
 * first; if it is missing, damaged or unreadable to its owner, a new one is created and then read
 * back through the same checks.
 */
#include "core/owner_identity/private_files.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "base/files.h"
#include "base/hex.h"
#include "base/random.h"
#include "base/system_error.h"
#include "brask-tolmo-service-ipc/records.h"

namespace tolmo {

namespace {

using std::filesystem::path;

constexpr mode_t owner_only = 0600;

// A link is opened as itself, so that the check of the file's kind refuses it.
Result<Descriptor> open_unfollowed(path const& file, int flags) {
    // c_str() ends at the first NUL, so a longer path would open a different, shorter one.
    if (file.native().contains('\0')) return fail("owner token path contains NUL");
    // O_NONBLOCK lets the open of a pipe without a writer return at once instead of waiting, so
    // that the check of its kind can refuse it.
    Descriptor opened(open(file.c_str(), flags | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, owner_only));
    // O_NOFOLLOW reports a link as ELOOP. O_PATH then gives a descriptor of the link itself, which
    // is enough for fstat(). For the token this means a damaged file that is replaced, not a
    // failed open.
    if (!opened && errno == ELOOP) opened = Descriptor(open(file.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    if (!opened) return SystemError();
    return opened;
}

Result<struct stat> status_of(Descriptor const& file) {
    struct stat status = {};
    if (fstat(file.get(), &status) != 0) return SystemError();
    return status;
}

// Both callers check the owner first, so root doesn't change the mode of another user's file. A
// mode such as 0644 becomes 0600; one that is already right is left untouched.
Result<> restrict_to_owner(Descriptor const& file, struct stat const& status) {
    if ((status.st_mode & 07777) == owner_only || fchmod(file.get(), owner_only) == 0) return {};
    return SystemError().context("failed to restrict current-user file DACL");
}

Result<> verify_private_file_security(Descriptor const& file) {
    auto const status = TRY(status_of(file).context("failed to inspect private file metadata"));
    if (!S_ISREG(status.st_mode)) return fail("current-user file is not an ordinary file");
    if (status.st_uid != geteuid()) return fail("current-user file owner or DACL is invalid");
    // Any bit for group or others is enough: 0640 & 077 gives 040.
    if (status.st_mode & 077) return fail("current-user file DACL grants access to another SID");
    return {};
}

// Such as an empty one after a full disk. It can't be used, and nobody else relies on it.
struct DamagedToken {
    std::string message() const { return "owner token is not an ordinary 32-byte file"; }
};

Result<std::string> read_owner_token(path const& name) {
    auto const file = TRY(open_unfollowed(name, O_RDONLY).context("failed to open owner token"));
    auto const status = TRY(status_of(file).context("failed to inspect owner token metadata"));
    // Kind and size come before the owner, so a damaged token of another user is reported as
    // damaged too. remove_own_file() is then what refuses to delete it.
    if (!S_ISREG(status.st_mode) || status.st_size != owner_token_size) return DamagedToken{};
    if (status.st_uid != geteuid()) return fail("owner token belongs to a different Windows user");
    TRY(restrict_to_owner(file, status));

    std::string token(owner_token_size, '\0');
    auto const count = read(file.get(), token.data(), token.size());
    // A short read sets no errno, so EIO stands in for it.
    if (count != std::ssize(token))
        return SystemError(count < 0 ? errno : EIO).context("failed to read owner token");
    return token;
}

// A link is removed itself, not what it leads to.
Result<> remove_own_file(path const& file) {
    struct stat status = {};
    if (lstat(file.c_str(), &status) != 0) return errno == ENOENT ? Result<>() : SystemError();
    if (status.st_uid != geteuid()) return fail("owner token belongs to a different Windows user");
    // remove() also deletes an empty directory; one with entries makes it fail. ENOENT means that
    // someone else removed the file after lstat(), which is just as good.
    if (remove(file.c_str()) == 0 || errno == ENOENT) return {};
    return SystemError().context("failed to remove the damaged owner token");
}

}  // namespace

Result<Descriptor> open_private_user_file(path const& name) {
    auto file = TRY(open_unfollowed(name, O_RDONLY).context("failed to open private current-user file"));
    TRY(verify_private_file_security(file));
    return file;
}

Result<Descriptor> open_user_lock_file(path const& name) {
    // Read access is enough for flock(). O_CREAT applies the mode 0600 to a new file only, so an
    // existing one is restricted below.
    auto file =
        TRY(open_unfollowed(name, O_RDONLY | O_CREAT).context("failed to open current-user lock file"));
    auto const status = TRY(status_of(file).context("failed to inspect current-user lock file"));
    // No link at all: its last holder has just deleted it, which is_file_at() tells the caller.
    if (!S_ISREG(status.st_mode) || status.st_nlink > 1)
        return fail("current-user lock is not an ordinary, single-link file");
    if (status.st_uid != geteuid()) return fail("current-user lock belongs to a different Windows user");
    TRY(restrict_to_owner(file, status));
    return file;
}

bool is_file_at(Descriptor const& opened, path const& file) {
    struct stat named = {};
    auto const held = status_of(opened);
    // Device and inode together identify a file. Between open and flock() the name may have passed
    // to a new file, and a lock on the old one would then exclude nobody who opens the new.
    return held && lstat(file.c_str(), &named) == 0 && named.st_dev == held->st_dev &&
           named.st_ino == held->st_ino;
}

Result<std::string> load_or_create_owner_token(path const& data_root) {
    auto const file = data_root / owner_token_file;
    if (!is_missing(file)) {
        auto const token = read_owner_token(file);
        if (token) return to_hex(*token);
        // EACCES is what the owner gets for a token whose mode denies reading. Other failures,
        // such as another user's token, are returned and the file is kept.
        if (!token.failure().find<DamagedToken>() && !is_system_error(token.failure(), EACCES))
            return token.failure();
        TRY(remove_own_file(file));
    }
    std::string token(owner_token_size, '\0');
    random_bytes(std::as_writable_bytes(std::span(token)));
    // Of two callers at once, one wins, and both read its token.
    TRY(create_file_atomically(file, token).context("failed to create owner token"));
    return to_hex(TRY(read_owner_token(file)));
}

}  // namespace tolmo
