/*
 * Ties the credentials to one canonical data folder: the path is resolved before the token is
 * loaded, so the folder they name is the one whose token they carry.
 */
#include "core/owner_identity/credentials.h"

#include "base/files.h"
#include "core/owner_identity/private_files.h"
#include "platform/user.h"
#include "utils/dirs.h"

namespace tolmo {

Result<ServiceCredentials> build_service_credentials() {
    auto const home = TRY(app_home_dir());
    auto const root =
        TRY(canonical_path(home).context("failed to canonicalize application data root {}", shown(home)));
    auto token = TRY(load_or_create_owner_token(root));
    return ServiceCredentials{
        .identity = {{user_id()}}, .app_data_dir = shown(root), .token = std::move(token)};
}

}  // namespace tolmo
