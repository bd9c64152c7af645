// One end of a WebSocket, a client's or a server's.
//
//     auto feed = TRY(http::WebSocket::open("ws://localhost/traffic", core_socket, wait));
//     for (;;) {
//         auto event = feed.next(wait);
//         if (event.kind != http::WebSocket::Event::message) break;
//         …
//     }
//
// One thread at a time reads and sends; send_close() may come from any other.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/descriptor.h"
#include "base/failure.h"
#include "base/wait.h"

namespace tolmo::http {

struct Incoming;

class WebSocket {
public:
    // `url` is "ws://HOST/…", sent as it stands. With a socket file, HOST is only a name. Fails with NoReply
    // (http/client.h) or the ended wait's failure.
    static Result<WebSocket> open(std::string const& url, std::string const& socket, Wait const& wait);
    // The server's end, for a request that asked for one.
    static Result<WebSocket> accept(Descriptor connection, Incoming const& request, Wait const& wait);

    struct Event {
        enum Kind {
            message,  // a text message
            bytes,    // a binary message, whose payload is dropped
            waiting,  // the wait ended. Nothing is lost: the next call continues the read
            // Final; further calls return the same event:
            closed,  // either end sent a close frame: `code` and `text` are those of the peer's
            failed,  // the connection broke; `text` says how
        } kind;
        std::string text = {};
        std::uint16_t code = 0;
        bool is_unanswered = false;  // closed: the peer hung up without answering our close frame
    };
    // An ended wait wins over a message that is already there.
    Event next(Wait const& wait);

    // A text message. After a failure the connection is unusable.
    Result<> send(std::string message, Wait const& wait);

    // Queues a close frame without waiting for the answer, which ends next(). The frame is written from
    // within next() or send(). Further calls do nothing.
    void send_close(std::uint16_t code, std::string reason);

    // The connection, for an end that only sends and never calls next(): it can watch for the peer's hang-up.
    int descriptor() const;

    WebSocket(WebSocket&&) noexcept;
    WebSocket& operator=(WebSocket&&) noexcept;
    ~WebSocket();

private:
    struct Stream;
    explicit WebSocket(std::unique_ptr<Stream> stream);
    std::unique_ptr<Stream> stream_;
};

}  // namespace tolmo::http
