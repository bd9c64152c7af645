// A small HTTP server with WebSockets.
//
//     auto listener = TRY(http::Listener::tcp("127.0.0.1", 0));
//     http::Server server(std::move(listener), [](http::Incoming const& request, Wait const&) {
//         if (request.target != "/hello") return http::Answer{.status = 404};
//         return http::Answer{.body = "hello"};
//     });
//
// Every connection has a thread, so a handler may take its time.
#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <string>

#include <sys/types.h>

#include "base/locks.h"
#include "base/threads.h"
#include "http/headers.h"
#include "http/listener.h"
#include "http/websocket.h"

namespace tolmo::http {

// The process that connected to a socket file, as the kernel reports it.
struct Peer {
    uid_t uid;
    gid_t gid;
};

struct Incoming {
    std::string method;
    std::string target;  // path and query as they came, still encoded
    Headers headers;
    std::string body;
    std::optional<Peer> peer = {};  // none over the network
    // Waits until the client has hung up, and so won't learn of the answer; false if the wait ended first, and at
    // once for a request that came over no connection.
    std::function<bool(Wait const&)> wait_for_hang_up = [](Wait const&) { return false; };
};

struct Answer {
    int status = 200;
    Headers headers = {};  // the body's length is added
    std::string body = {};
    // Set for a request that asks for a WebSocket, this takes the connection over; the rest is then left out.
    std::function<void(WebSocket&, Wait const&)> on_websocket = {};
    bool hang_up = false;  // closes the connection instead of answering
};

// What one connection may cost the server.
struct Limits {
    std::uint64_t largest_body = 64 << 20;  // a larger one is answered with 400
    // Larger requests take turns, so that their number doesn't multiply the memory that they need.
    std::uint64_t largest_parallel_request = UINT64_MAX;
    // The connection is closed at once if so many are open already, whatever their peers. A lower number for
    // untrusted peers thus reserves connections for trusted peers.
    std::size_t connections = SIZE_MAX;
    // For a whole request to arrive, without its wait for a turn, and again for the answer to be taken.
    Duration time_limit = Duration::max();
};

class Server {
public:
    // Called on many threads at once. The wait ends when the server stops.
    using Handler = std::function<Answer(Incoming const&, Wait const&)>;

    // Asked once for each connection, on the thread that accepts them.
    using LimitsFor = std::function<Limits(std::optional<Peer> const&)>;

    Server(Listener listener, Handler handler, LimitsFor limits_for = {});
    // Waits until all handlers have returned.
    ~Server();
    Server(Server const&) = delete;
    Server& operator=(Server const&) = delete;

    std::uint16_t port() const { return listener_.port(); }
    // Takes no more requests; those under way are still answered. Doesn't wait.
    void stop() const { stopping_.stop(); }

private:
    void admit(Descriptor socket);
    void serve(Descriptor socket, std::optional<Peer> const& peer, Limits const& limits) const;

    Listener const listener_;
    Handler const handler_;
    LimitsFor const limits_for_;
    std::atomic<std::size_t> connections_ = 0;
    mutable TaskLock<LockRank::LargeRequest> large_request_;
    Wait const stopping_;
    ThreadPool threads_{"http-server"};  // the last, so that its threads end first
};

}  // namespace tolmo::http
