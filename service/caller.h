// The caller's identity. The kernel names the user; the credentials in a request can only agree with it.
#pragma once

#include "brask-tolmo-service-ipc/registration.h"
#include "service/denial.h"
#include "service/privileges.h"

namespace tolmo::service {

struct Caller {
    User user;
    std::string app_data_dir;
    std::optional<SessionCredential> session;  // as claimed, not yet checked
};

// Whether an administrator has run the installer for that user. Root could do so at any time, and is always
// served. A registration that can't be read approves no other user.
bool is_approved(uid_t user);

// Denies with `unauthorized` or `app_data_not_owned`.
Result<> check_credentials(User peer, ServiceCredentials const& credentials);

}  // namespace tolmo::service
