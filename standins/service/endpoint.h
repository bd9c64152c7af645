// The service's socket, which every user can reach: who gets how far, and the form of the replies.
//
//     Endpoint endpoint(sessions, digest);
//     http::Server server(listener, std::bind_front(&Endpoint::answer, &endpoint), Endpoint::limits_for);
#pragma once

#include "http/server.h"
#include "standins/service/sessions.h"

namespace tolmo::standin {

class Endpoint {
public:
    Endpoint(Sessions& sessions, std::string service_sha256)
        : sessions_(sessions), service_sha256_(std::move(service_sha256)) {}

    static http::Limits limits_for(std::optional<http::Peer> const& peer);
    http::Answer answer(http::Incoming const& request, Wait const& wait) const;

private:
    Result<std::string> reply(http::Incoming const& request, User peer, Wait const& wait) const;
    Result<InstallationStatus> inspect_installation(http::Incoming const& request, User peer) const;

    Sessions& sessions_;
    std::string const service_sha256_;
};

}  // namespace tolmo::standin
