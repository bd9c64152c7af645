/*
 * Accepts connections on one thread and serves each admitted one on another. A connection beyond
 * the limit is closed at once, unless an idle one can make room for it. Its thread reads a
 * request, calls the handler and writes the answer, again and again, until one side ends this or
 * the handler takes the socket over as a WebSocket. The table `open_`, shared under the mutex,
 * holds since when each connection has been waiting. The waits depend on `stopping_`, so that they
 * end with the server.
 */
#include "http/server.h"

#include <algorithm>
#include <array>
#include <optional>
#include <stdexcept>

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/uio.h>

#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http/parser.hpp>
#include <boost/beast/http/string_body.hpp>
#include <boost/beast/websocket/rfc6455.hpp>

namespace tolmo::http {

namespace beast = boost::beast;

namespace {

// A peer that may send only small bodies may not send a huge head instead.
std::uint32_t largest_head(Limits const& limits) {
    // A body limit of 1000 bytes still allows a head of 64 KB, and one of 10 MB allows no more
    // than 1 MB.
    return std::clamp<std::uint64_t>(limits.largest_body, 64 << 10, 1 << 20);
}

using Message = beast::http::request<beast::http::string_body>;

// One client's connection: reads its requests and writes the answers. The waits end with the server.
class Connection {
public:
    Connection(Descriptor socket, Limits const& limits, TaskLock<LockRank::LargeRequest>& large_request,
               Wait const& stopping)
        : socket_(std::move(socket)), limits_(limits), large_request_(large_request), stopping_(stopping) {}

    // Nothing once the client has gone, or sent what isn't HTTP.
    std::optional<Message> read();
    bool write(Answer const& answer, bool with_body, bool keep_alive);
    // POLLRDHUP isn't raised by unread data, so a next request that arrives early doesn't count as
    // a hang-up.
    bool wait_for_hang_up(Wait const& wait) const { return wait_ready(socket_.get(), POLLRDHUP, wait); }
    Descriptor take_socket() { return std::move(socket_); }

private:
    bool receive(Wait const& wait);

    Descriptor socket_;
    // This and the next two belong to the caller and must outlive the connection.
    Limits const& limits_;
    TaskLock<LockRank::LargeRequest>& large_request_;
    Wait const& stopping_;
    beast::flat_buffer received_;
    std::size_t request_size_ = 0;                                   // as far as received
    std::optional<TaskLock<LockRank::LargeRequest>::Held> my_turn_;  // until the request has been answered
};

std::optional<Message> Connection::read() {
    beast::http::request_parser<beast::http::string_body> parser;
    parser.eager(true);
    parser.header_limit(largest_head(limits_));
    parser.body_limit(limits_.largest_body);
    // The previous request has been answered. Keeping its turn while the client is idle would hold
    // up the large requests of others.
    my_turn_.reset();
    // The start of this request may have arrived together with the end of the previous one.
    request_size_ = received_.size();
    // The time runs from here, not from the first byte, so it also ends a connection on which no
    // further request comes.
    std::optional<Wait> wait(std::in_place, stopping_, limits_.time_limit);
    while (!parser.is_done()) {
        beast::error_code error;
        try {
            // The parser returns how much it has used. An incomplete head stays in the buffer and
            // is offered again with more data behind it.
            received_.consume(parser.put(received_.data(), error));
        } catch (std::length_error const&) {  // a header's name or value of 64 KB
            error = beast::http::error::header_limit;
        }
        // The parser itself sets no limit on a chunk's extensions or on trailers.
        if (error == beast::http::error::need_more && received_.size() > largest_head(limits_))
            error = beast::http::error::header_limit;
        // Either the head is incomplete, or the parser has taken what there was of the body and
        // wants the rest.
        if (error == beast::http::error::need_more || (!error && !parser.is_done())) {
            // Only a request that is still incomplete beyond this size queues for a turn; the
            // others go on in parallel.
            if (!my_turn_ && request_size_ > limits_.largest_parallel_request) {
                auto turn = large_request_.lock(stopping_);
                if (!turn) return std::nullopt;
                my_turn_ = turn.take();
                // The time spent in the queue isn't the client's fault, so its limit starts anew.
                wait.emplace(stopping_, limits_.time_limit);
            }
            if (!receive(*wait)) return std::nullopt;
        } else if (error) {
            write({.status = 400}, true, false);
            return std::nullopt;
        }
    }
    return parser.release();
}

bool Connection::receive(Wait const& wait) {
    constexpr std::size_t at_once = 64 << 10;
    for (;;) {
        if (!wait_ready(socket_.get(), POLLIN, wait)) return false;
        auto size = recv(socket_.get(), received_.prepare(at_once).data(), at_once, 0);
        if (size > 0) {
            received_.commit(size);
            request_size_ += size;
            return true;
        }
        // Zero means that the client has closed its side. After EAGAIN or EINTR the socket is
        // still good, and the loop waits again.
        if (size == 0 || (errno != EAGAIN && errno != EINTR)) return false;
    }
}

bool Connection::write(Answer const& answer, bool with_body, bool keep_alive) {
    auto reason = beast::http::obsolete_reason(static_cast<beast::http::status>(answer.status));
    auto head =
        fmt::format("HTTP/1.1 {} {}\r\n", answer.status, std::string_view(reason.data(), reason.size()));
    for (auto const& [name, value] : answer.headers) head += fmt::format("{}: {}\r\n", name, value);
    // The answer to a HEAD request also states the length of the body, though `with_body` then
    // leaves the body itself out.
    if (answer.status != 204 && answer.status != 304)
        head += fmt::format("Content-Length: {}\r\n", answer.body.size());
    head += keep_alive ? "\r\n" : "Connection: close\r\n\r\n";

    // One limit for the whole answer: a client that takes a few bytes now and then doesn't extend
    // it.
    Wait const wait(stopping_, limits_.time_limit);
    std::array<std::string_view, 2> left{head,
                                         with_body ? std::string_view(answer.body) : std::string_view()};
    while (!left[0].empty() || !left[1].empty()) {
        std::array<iovec, 2> pieces;
        for (std::size_t i = 0; i < 2; ++i) pieces[i] = {const_cast<char*>(left[i].data()), left[i].size()};
        msghdr message{.msg_iov = pieces.data(), .msg_iovlen = pieces.size()};
        // Head and body go out together without being copied into one string. Without
        // MSG_NOSIGNAL, a client that has gone would raise SIGPIPE, which by default ends the
        // process.
        auto size = sendmsg(socket_.get(), &message, MSG_NOSIGNAL);
        if (size < 0) {
            if (errno == EINTR || (errno == EAGAIN && wait_ready(socket_.get(), POLLOUT, wait))) continue;
            return false;
        }
        // The count is taken off the head first, then off the body: with a head of 100 bytes and
        // 150 written, the head is done and the body loses its first 50.
        for (auto& piece : left) {
            auto written = std::min<std::size_t>(size, piece.size());
            piece.remove_prefix(written);
            size -= static_cast<ssize_t>(written);
        }
    }
    return true;
}

Incoming incoming(Message&& message) {
    Incoming request{std::string(message.method_string()), std::string(message.target()), {}, {}};
    for (auto const& field : message) request.headers.push_back({field.name_string(), field.value()});
    request.body = std::move(message.body());
    return request;
}

std::optional<Peer> peer_of(int socket) {
    ucred peer{};
    socklen_t size = sizeof peer;
    // For a TCP socket, Linux reports success with the user -1, which means that there is no known
    // peer.
    if (getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0 || peer.uid == static_cast<uid_t>(-1))
        return std::nullopt;
    return Peer{peer.uid, peer.gid};
}

std::uint16_t client_port_of(int socket) {
    sockaddr_in client{};
    socklen_t size = sizeof client;
    bool const is_local = getpeername(socket, reinterpret_cast<sockaddr*>(&client), &size) == 0 &&
                          client.sin_family == AF_INET && client.sin_addr.s_addr == htonl(INADDR_LOOPBACK);
    return is_local ? ntohs(client.sin_port) : 0;
}
}  // namespace

Server::Server(Listener listener, Handler handler, LimitsFor limits_for)
    : listener_(std::move(listener)), handler_(std::move(handler)), limits_for_(std::move(limits_for)) {
    // Connections may arrive at once, so this comes after the handler and the limits are in place.
    threads_.run([this] {
        while (auto connection = listener_.accept(stopping_)) admit(connection.take());
    });
}

Server::~Server() { stop(); }

void Server::admit(Descriptor socket) {
    auto const peer = peer_of(socket.get());
    auto const limits = limits_for_ ? limits_for_(peer) : Limits();
    std::unique_lock lock(mutex_);
    // Returning closes the new socket without an answer.
    if (open_.size() >= limits.connections && !(limits.replace_idle && close_longest_idle())) return;
    auto const id = ++last_id_;
    // The entry must exist before the thread starts, since that thread updates and finally erases
    // it. A new connection counts as waiting until its first request is complete.
    open_[id] = {socket.get(), Clock::now()};
    lock.unlock();
    threads_.run([this, id, peer, limits, socket = std::move(socket)]() mutable {
        run_contained([&] { serve(id, std::move(socket), peer, limits); });
    });
}

// Called under the mutex. The connection's thread notices the end of the stream.
bool Server::close_longest_idle() {
    auto const idle =
        std::ranges::min_element(open_, {}, [](auto const& each) { return each.second.waiting_since; });
    // Busy connections carry Instant::max(), so if even the smallest value is that, none is idle.
    if (idle == open_.end() || idle->second.waiting_since == Instant::max()) return false;
    // Only shut down, not closed: the descriptor belongs to the connection's thread. Erasing the
    // entry frees the place right away.
    shutdown(idle->second.socket, SHUT_RDWR);
    open_.erase(idle);
    return true;
}

void Server::set_waiting(std::uint64_t id, Instant since) {
    std::lock_guard guard(mutex_);
    // The entry may be gone if the connection had to make room for another; it must not come back.
    if (auto const open = open_.find(id); open != open_.end()) open->second.waiting_since = since;
}

void Server::serve(std::uint64_t id, Descriptor socket, std::optional<Peer> const& peer,
                   Limits const& limits) {
    auto const client_port = client_port_of(socket.get());
    Connection connection(std::move(socket), limits, large_request_, stopping_);
    // The entry in `open_` goes before `connection` closes the socket: after that, another file can get its number.
    std::shared_ptr<void> const forgets(nullptr, [&](void*) {
        std::lock_guard guard(mutex_);
        open_.erase(id);
    });
    while (auto message = connection.read()) {
        set_waiting(id, Instant::max());
        // This and keep_alive are read before the message is moved from.
        auto upgrade = beast::websocket::is_upgrade(*message);
        auto keep_alive = message->keep_alive();
        auto request = incoming(std::move(*message));
        request.peer = peer;
        request.client_port = client_port;
        // Refers to the local `connection`, so it may be called only while this function runs.
        request.wait_for_hang_up = [&](Wait const& wait) { return connection.wait_for_hang_up(wait); };
        auto answer = handler_(request, stopping_);
        if (answer.hang_up) return;
        if (upgrade && answer.on_websocket) {
            auto socket = WebSocket::accept(connection.take_socket(), request, stopping_);
            if (socket) answer.on_websocket(*socket, stopping_);
            return;
        }
        // From here on the connection may be closed in favour of a new one, even while its answer
        // is still being written.
        set_waiting(id, Clock::now());
        if (!connection.write(answer, request.method != "HEAD", keep_alive) || !keep_alive) return;
    }
}

}  // namespace tolmo::http
