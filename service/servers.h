// The service's sockets: a public one, and one for root and for each approved user, which no other user can fill
// or block.
//
//     Servers const servers(endpoint);     // they serve until it is destroyed
#pragma once

#include <map>

#include "base/threads.h"
#include "service/endpoint.h"

namespace tolmo::service {

class Servers {
public:
    // Fails if the public socket can't be had.
    static Result<std::unique_ptr<Servers>> open(Endpoint const& endpoint);

    // Takes no more requests; those under way are still answered. Doesn't wait.
    void stop();

private:
    explicit Servers(Endpoint const& endpoint) : endpoint_(endpoint) {}
    void serve_approved_users();

    Endpoint const& endpoint_;
    std::mutex mutex_;
    std::map<uid_t, http::Server> own_;
    std::optional<http::Server> public_;
    std::optional<LoopThread> registration_watch_;
};

}  // namespace tolmo::service
