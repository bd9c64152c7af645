// Files at paths that a user has chosen, or in folders that a user can change at any moment.
//
//     auto const rights = TRY(UserRights::take(user));
//     auto const home = TRY(UserFolder::open(rights, core_home(user.uid)));
//     TRY(home.write("providers/a.yaml", TRY(open_regular_file(rights, source))));
//
// Only regular files are opened, so nothing blocks. Failures of the system are SystemErrors.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

#include <sys/stat.h>

#include "base/descriptor.h"
#include "base/wait.h"
#include "service/privileges.h"

namespace tolmo::service {

// A path that leaves its folder, or names what isn't a regular file.
struct ForbiddenPath {
    std::string path, reason;
    std::string message() const { return fmt::format("{:?} {}", path, reason); }
};

struct OpenFile {
    Descriptor descriptor;
    struct stat status;

    // Up to `most` bytes; fewer at the end.
    Result<std::string> read(std::uint64_t offset, std::size_t most) const;
    // Hands on all of it, whatever its size, in pieces.
    Result<> for_each_piece(std::function<Result<>(std::string_view)> const& take) const;
    // Fails for a file larger than `limit`.
    Result<std::string> read_all(std::size_t limit) const;
    std::uint64_t size() const { return status.st_size; }
    // Differs once the file has been changed or replaced.
    std::string version() const;
};

// Whether there is nothing at a path, maybe since a file is where a folder would have to be.
bool is_absent(Failure const& failure);

// For reading. The path must be absolute; links are followed.
Result<OpenFile> open_regular_file(UserRights const&, std::filesystem::path const& file);

// Removes a folder into which a user may still be writing. The folder above must be root's alone.
Result<> remove_users_folder(std::filesystem::path const& folder, Wait const& wait);

// Names are relative, and no "..", link or rename under way leads out of the folder. Use it only while the
// rights last.
class UserFolder {
public:
    static Result<UserFolder> open(UserRights const&, std::filesystem::path const& folder);

    uid_t owner() const { return owner_; }
    Result<OpenFile> open_file(std::string const& name) const;
    // Whether write() would accept the name, without touching anything.
    Result<> check_destination(std::string const& name) const;

    // So that a file can be written there: creates the folders above it, and removes what is a file in the place of a
    // folder, or a folder in the place of the file.
    Result<Descriptor> make_room(std::string const& name) const;
    // Both are atomic and make room; one write at a time. A copy gets its source's modification time.
    Result<> write(std::string const& name, std::string_view content) const;
    Result<> write(std::string const& name, OpenFile const& source) const;
    // A folder goes with all that it holds. Succeeds if there is nothing.
    Result<> remove(std::string const& name) const;

private:
    UserFolder(Descriptor folder, uid_t owner) : folder_(std::move(folder)), owner_(owner) {}
    Result<Descriptor> open_parent(std::string const& name, bool create) const;
    Result<> replace(std::string const& name, std::function<Result<>(int file)> const& fill) const;

    Descriptor folder_;
    uid_t owner_;
};

}  // namespace tolmo::service
