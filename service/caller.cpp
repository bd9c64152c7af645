/*
 * Answers two questions about a user: whether the registration approves them, and whether a
 * request's credentials agree with the user id of its peer. The second compares the claimed
 * identity, then opens the data folder and its token file with the peer's own rights. Both read
 * their evidence anew at each call and keep nothing.
 */
#include "service/caller.h"

#include <algorithm>

#include "base/hex.h"
#include "base/secret.h"
#include "platform/user.h"
#include "service/user_files.h"

namespace tolmo::service {

bool is_approved(uid_t user) {
    if (user == 0) return true;
    auto const registration = open_registered_service();
    return registration && *registration && std::ranges::count((*registration)->approved_users, user) > 0;
}

Result<> check_credentials(User peer, ServiceCredentials const& credentials) {
    auto check = [&]() -> Result<> {
        if (credentials.identity.windows.sid != user_id(peer.uid))
            return fail("the identity is not that of the caller");
        auto const rights = TRY(UserRights::take(peer));
        auto const folder = TRY(UserFolder::open(rights, credentials.app_data_dir)
                                    .context("failed to open the application data root"));
        if (folder.owner() != peer.uid)
            return Denial{service_code::app_data_not_owned,
                          fmt::format("the application data root {} belongs to another user",
                                      credentials.app_data_dir)};
        auto const file =
            TRY(folder.open_file(std::string(owner_token_file)).context("failed to open the owner token"));
        if (file.status.st_uid != peer.uid || file.size() != owner_token_size ||
            !is_same_secret(to_hex(TRY(file.read_all(owner_token_size))), credentials.token.value_or("")))
            return fail("the owner token does not match");
        return {};
    };
    // A foreign folder keeps its own code, since or_deny leaves a Denial as it is; the plain
    // failures above become `unauthorized`.
    return or_deny(service_code::unauthorized, check());
}

}  // namespace tolmo::service
