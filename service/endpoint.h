// What the service answers, and the form of the replies.
//
//     Endpoint const endpoint(sessions, digest);
//     endpoint.answer(request, wait);            // from an approved user's own socket
//     endpoint.answer_publicly(request, wait);   // from the socket that every user can reach
#pragma once

#include "http/server.h"
#include "service/sessions.h"

namespace tolmo::service {

class Endpoint {
public:
    Endpoint(Sessions& sessions, std::string service_sha256)
        : sessions_(sessions), service_sha256_(std::move(service_sha256)) {}

    http::Answer answer(http::Incoming const& request, Wait const& wait) const;
    // Only whether there is a service, and whether it would serve this user.
    http::Answer answer_publicly(http::Incoming const& request, Wait const& wait) const;

private:
    Result<std::string> reply(http::Incoming const& request, User peer, Wait const& wait) const;
    Result<InstallationStatus> inspect_installation(http::Incoming const& request, User peer) const;

    Sessions& sessions_;
    std::string const service_sha256_;
};

}  // namespace tolmo::service
