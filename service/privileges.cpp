#include "service/privileges.h"

#include <cstdlib>

#include <fcntl.h>
#include <grp.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include "base/descriptor.h"
#include "base/system_error.h"

namespace tolmo::service {

namespace {
constexpr char system_path[] = "/usr/sbin:/usr/bin:/sbin:/bin";

// Both act on the calling thread alone.
bool capabilities(long get_or_set, __user_cap_data_struct* sets) {
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    return syscall(get_or_set, &header, sets) == 0;
}

// The calls report no failure, but each returns the id that was in force before it.
bool set_file_ids(User user) {
    setfsgid(user.gid);
    setfsuid(user.uid);
    return static_cast<gid_t>(setfsgid(user.gid)) == user.gid &&
           static_cast<uid_t>(setfsuid(user.uid)) == user.uid;
}
}  // namespace

Result<> drop_inherited_state() {
    if (getuid() != 0 || geteuid() != 0) return fail("this program must run as root");
    // Refused in a user namespace. UserRights checks again, and root is then the only user that is served.
    setgroups(0, nullptr);
    umask(077);
    if (setenv("PATH", system_path, 1) != 0 || chdir("/") != 0) return SystemError();
    return {};
}

Result<> make_folder(std::filesystem::path const& folder, User owner, mode_t mode) {
    auto make = [&]() -> Result<> {
        if (mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST) return SystemError();
        Descriptor const opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        struct stat status{};
        if (!opened || fstat(opened.get(), &status) != 0) return SystemError();
        if (owner.uid == 0 && status.st_uid != 0) return fail("it belongs to user {}", status.st_uid);
        if (fchown(opened.get(), owner.uid, owner.gid) != 0 || fchmod(opened.get(), mode) != 0)
            return SystemError();
        return {};
    };
    return make().context("failed to prepare the folder {}", folder.string());
}

Result<UserRights> UserRights::take(User user) {
    UserRights rights;
    if (user.uid == 0) return rights;
    if (getgroups(0, nullptr) != 0) return fail("supplementary groups could not be dropped");
    if (!capabilities(SYS_capget, rights.before_.data())) return SystemError();
    rights.active_ = true;
    // setfsuid drops only some capabilities; others would still open /proc's files or pass a disk quota.
    auto none = rights.before_;
    for (auto& set : none) set.effective = 0;
    if (!set_file_ids(user) || !capabilities(SYS_capset, none.data()))
        return fail("could not take the rights of user {}", user.uid);
    return rights;
}

UserRights::~UserRights() {
    // A thread that kept one user's ids would go on to serve others with them.
    if (active_ && !(capabilities(SYS_capset, before_.data()) && set_file_ids({geteuid(), getegid()})))
        std::abort();
}

}  // namespace tolmo::service
