// Working as root on behalf of a user.
//
//     TRY(drop_inherited_state());                       // once, first thing in the program
//     auto const rights = TRY(UserRights::take(user));   // this thread now opens only what the user could
//     auto file = TRY(open_regular_file(rights, path));
#pragma once

#include <array>
#include <filesystem>

#include <linux/capability.h>
#include <sys/types.h>

#include "base/failure.h"

namespace tolmo::service {

struct User {
    uid_t uid;
    gid_t gid;
};

inline constexpr User root{0, 0};

// Fails unless we are root. Drops the supplementary groups, and sets PATH and the umask.
Result<> drop_inherited_state();

// Creates a folder, or resets an existing one's owner and mode. The folder above must be root's alone. A
// link is refused, and so is a folder of another user's that should be root's.
Result<> make_folder(std::filesystem::path const& folder, User owner, mode_t mode);

// While it lives, the calling thread reaches files with that user's ids and without any capability. Start no
// thread meanwhile, since it would inherit them; a Wait with a deadline can start one.
class UserRights {
public:
    static Result<UserRights> take(User user);
    UserRights(UserRights&& other) noexcept
        : before_(other.before_), active_(std::exchange(other.active_, false)) {}
    ~UserRights();

private:
    UserRights() = default;

    std::array<__user_cap_data_struct, _LINUX_CAPABILITY_U32S_3> before_{};
    bool active_ = false;
};

}  // namespace tolmo::service
