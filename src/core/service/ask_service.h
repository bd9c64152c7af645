// An authenticated request as every operation of service mode makes it.
//
//     auto reply = TRY(ask_service(client, routes::stop, credentials, &session, {}, wait));
#pragma once

#include "brask-tolmo-service-ipc/client.h"

namespace tolmo {

template <class Payload, class Data>
Result<Response<Data>> ask_service(ServiceClient& client, Route<Payload, Data> const& route,
                                   ServiceCredentials const& credentials, SessionCredential const* session,
                                   std::type_identity_t<Payload> payload, Wait const& wait) {
    return client.send(route, credentials, session, std::move(payload), wait)
        .context("无法连接到Nimbro Service");
}

// Whether a reply to a request with a session says that the service no longer accepts it.
inline bool is_session_ended(std::uint16_t code) {
    return code == service_code::not_active_owner || code == service_code::wrong_session_token;
}

}  // namespace tolmo
