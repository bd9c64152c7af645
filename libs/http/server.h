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
#include <string>

#include "base/threads.h"
#include "http/headers.h"
#include "http/listener.h"
#include "http/websocket.h"

namespace tolmo::http {

struct Incoming {
    std::string method;
    std::string target;  // path and query as they came, still encoded
    Headers headers;
    std::string body;
};

struct Answer {
    int status = 200;
    Headers headers = {};  // the body's length is added
    std::string body = {};
    // Set for a request that asks for a WebSocket, this takes the connection over; the rest is then left out.
    std::function<void(WebSocket&, Wait const&)> talk = {};
};

class Server {
public:
    // Called on many threads at once. The wait ends when the server stops.
    using Handler = std::function<Answer(Incoming const&, Wait const&)>;

    Server(Listener listener, Handler handler);
    // Waits until all handlers have returned.
    ~Server();
    Server(Server const&) = delete;
    Server& operator=(Server const&) = delete;

    std::uint16_t port() const { return listener_.port(); }
    // Takes no more requests; those under way are still answered. Doesn't wait.
    void stop() const { stopping_.stop(); }

private:
    void serve(Descriptor socket) const;

    Listener const listener_;
    Handler const handler_;
    Wait const stopping_;
    ThreadPool threads_{"http-server"};  // the last, so that its threads end first
};

}  // namespace tolmo::http
