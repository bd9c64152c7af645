// What identifies a request to the companion service: the user, the data folder, and the token that proves access to it.
//
//     auto credentials = TRY(build_service_credentials());
//     auto reply = TRY(client.send(routes::status, credentials, nullptr, {}, wait));
#pragma once

#include "brask-tolmo-service-ipc/records.h"

namespace tolmo {

// Nothing is cached, so a token file that was repaired or removed counts at once.
Result<ServiceCredentials> build_service_credentials();

}  // namespace tolmo
