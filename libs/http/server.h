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

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include <sys/types.h>

#include "base/clock.h"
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
    std::uint16_t client_port = 0;  // of a client that has connected from 127.0.0.1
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
    // Instead of the new connection, closes the one that has waited for its client the longest. Only for servers
    // whose clients are all worth the same.
    bool replace_idle = false;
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
    void serve(std::uint64_t id, Descriptor socket, std::optional<Peer> const& peer, Limits const& limits);
    // Notes since when the connection waits for its client; `Instant::max()` while a handler works for it.
    void set_waiting(std::uint64_t id, Instant since);
    bool close_longest_idle();

    struct Open {
        int socket;
        Instant waiting_since;
    };

    Listener const listener_;
    Handler const handler_;
    LimitsFor const limits_for_;
    std::mutex mutex_;
    std::map<std::uint64_t, Open> open_;
    std::uint64_t last_id_ = 0;
    TaskLock<LockRank::LargeRequest> large_request_;
    Wait const stopping_;
    ThreadPool threads_{"http-server"};  // the last, so that its threads end first
};

}  // namespace tolmo::http
