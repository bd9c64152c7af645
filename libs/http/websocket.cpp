#include "http/websocket.h"

#include <optional>
#include <stop_token>

#include <sys/socket.h>

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/generic/stream_protocol.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/beast/core/bind_handler.hpp>
#include <boost/beast/http/empty_body.hpp>
#include <boost/beast/http/message.hpp>
#include <boost/beast/websocket/stream.hpp>

#include "http/client.h"
#include "http/connect.h"
#include "http/server.h"

namespace tolmo::http {

namespace asio = boost::asio;
namespace beast = boost::beast;
using Protocol = asio::generic::stream_protocol;

namespace {
struct Connection : Protocol::socket {
    using Protocol::socket::basic_stream_socket;
};

// How Beast ends a connection. Its own way is to wait until the peer hangs up, which not every peer does.
template <class Handler>
void async_teardown(beast::role_type, Connection& connection, Handler&& handler) {
    asio::post(connection.get_executor(),
               beast::bind_front_handler(std::forward<Handler>(handler), beast::error_code()));
}
}  // namespace

// Beast's stream isn't made for several threads. So everything that touches it runs in `context`, and
// `context` runs only inside of next() and send(), on the one thread that calls them.
struct WebSocket::Stream {
    explicit Stream(Descriptor connection) {
        sockaddr_storage address{};
        socklen_t size = sizeof address;
        getsockname(connection.get(), reinterpret_cast<sockaddr*>(&address), &size);
        stream.next_layer().assign(Protocol(address.ss_family, 0), connection.release());
        stream.read_message_max(largest_message);
        stream.auto_fragment(false);
        stream.text(true);
    }

    // Runs until `done` holds an outcome, and says whether it does.
    bool run(std::optional<beast::error_code> const& done, Wait const& wait) {
        std::stop_callback wake(wait.token(), [this] { asio::post(context, [] {}); });
        while (!done && !wait.ended()) context.run_one();
        return done.has_value();
    }

    Event final_event(beast::error_code const& read_error) const {
        // A broken pipe comes from Beast's reply to a close frame whose sender didn't wait for it. The read is
        // aborted when async_close takes over to look for the peer's close frame.
        bool const peer_closed = read_error == beast::websocket::error::closed ||
                                 read_error == beast::errc::broken_pipe ||
                                 (closing && read_error == asio::error::operation_aborted && !close_error);
        if (!peer_closed && !closing) return {Event::failed, read_error.message()};
        return {Event::closed, stream.reason().reason.c_str(), stream.reason().code, !peer_closed};
    }

    static constexpr std::size_t largest_message = 256 << 20;

    asio::io_context context;
    asio::executor_work_guard<asio::io_context::executor_type> busy{context.get_executor()};
    beast::websocket::stream<Connection, false> stream{context};

    // The message that is being read. The read continues across calls of next().
    std::string message;
    std::optional<asio::dynamic_string_buffer<char, std::char_traits<char>, std::allocator<char>>> buffer;
    std::optional<beast::error_code> read;

    std::string outgoing;
    std::optional<beast::error_code> written;
    bool closing = false;
    beast::error_code close_error;
    std::optional<Event> end;
};

namespace {
NoReply broken(beast::error_code const& error) { return {NoReply::Reason::broken, error.message()}; }
}  // namespace

Result<WebSocket> WebSocket::open(std::string const& url, std::string const& socket, Wait const& wait) {
    constexpr std::string_view scheme = "ws://";
    if (!url.starts_with(scheme)) return NoReply{NoReply::Reason::bad_request, "not a WebSocket's address"};
    auto host = url.substr(scheme.size(), url.find('/', scheme.size()) - scheme.size());
    auto target = url.substr(scheme.size() + host.size());

    auto self = std::make_unique<Stream>(TRY(connect(host, socket, wait)));
    beast::websocket::response_type response;
    std::optional<beast::error_code> done;
    self->stream.async_handshake(response, host, target.empty() ? "/" : target,
                                 [&](beast::error_code error) { done = error; });
    if (!self->run(done, wait)) return wait.failure();
    if (*done == beast::websocket::error::upgrade_declined)
        return NoReply{NoReply::Reason::broken, fmt::format("HTTP error: {} {}", response.result_int(),
                                                            std::string(response.reason()))};
    if (*done) return broken(*done);
    return WebSocket(std::move(self));
}

Result<WebSocket> WebSocket::accept(Descriptor connection, Incoming const& request, Wait const& wait) {
    beast::http::request<beast::http::empty_body> handshake(beast::http::string_to_verb(request.method),
                                                            request.target, 11);
    for (auto const& [name, value] : request.headers) handshake.insert(name, value);

    auto self = std::make_unique<Stream>(std::move(connection));
    std::optional<beast::error_code> done;
    self->stream.async_accept(handshake, [&](beast::error_code error) { done = error; });
    if (!self->run(done, wait)) return wait.failure();
    if (*done) return broken(*done);
    return WebSocket(std::move(self));
}

WebSocket::Event WebSocket::next(Wait const& wait) {
    auto& self = *stream_;
    if (self.end) return *self.end;
    if (!self.buffer) {
        self.message.clear();
        self.buffer.emplace(self.message);
        self.stream.async_read(*self.buffer,
                               [&](beast::error_code error, std::size_t) { self.read = error; });
    }
    self.run(self.read, wait);
    if (wait.ended()) {
        // Write a close frame that was queued just before the wait ended.
        while (!self.closing && self.context.poll_one()) continue;
        return {Event::waiting};
    }
    if (*self.read) return self.end.emplace(self.final_event(*self.read));
    self.read.reset();
    self.buffer.reset();
    if (self.stream.got_binary()) return {Event::bytes};
    return {Event::message, std::move(self.message)};
}

Result<> WebSocket::send(std::string message, Wait const& wait) {
    auto& self = *stream_;
    self.outgoing = std::move(message);
    self.written.reset();
    self.stream.async_write(asio::buffer(self.outgoing),
                            [&](beast::error_code error, std::size_t) { self.written = error; });
    if (!self.run(self.written, wait)) return wait.failure();
    if (*self.written) return broken(*self.written);
    return {};
}

void WebSocket::send_close(std::uint16_t code, std::string reason) {
    asio::post(stream_->context, [&self = *stream_, code, reason = std::move(reason)] {
        // Beast aborts on a second async_close.
        if (std::exchange(self.closing, true) || !self.stream.is_open()) return;
        beast::websocket::close_reason frame(static_cast<beast::websocket::close_code>(code), reason);
        self.stream.async_close(frame, [&self](beast::error_code error) { self.close_error = error; });
    });
}

int WebSocket::descriptor() const { return stream_->stream.next_layer().native_handle(); }

WebSocket::WebSocket(std::unique_ptr<Stream> stream) : stream_(std::move(stream)) {}
WebSocket::WebSocket(WebSocket&&) noexcept = default;
WebSocket& WebSocket::operator=(WebSocket&&) noexcept = default;
WebSocket::~WebSocket() = default;

}  // namespace tolmo::http
