/*
 * Accepts clients on one port, tells SOCKS5 from HTTP by the first byte, and carries bytes to the
 * destination and back. The port's thread only accepts; a task in the shared pool reads the
 * request, grants it, asks for a route, dials, registers the connection and relays until both
 * directions have ended or the connection is closed. What the reader received beyond the request's
 * head is handed on in `first_bytes`, so that nothing is lost between reading and relaying.
 */
#include "standins/core/proxy_port.h"

#include <array>
#include <string>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include "base/number.h"
#include "base/white_space.h"
#include "http/connect.h"
#include "platform/address.h"
#include "standins/core/config.h"

namespace tolmo::standin {

namespace {
// Checked before each read, so the buffer can exceed it by one piece: 65536 + 4096 bytes at most.
constexpr std::size_t largest_head = 64 << 10;
constexpr std::string_view bad_gateway =
    "HTTP/1.1 502 Bad Gateway\r\nContent-Length: 0\r\nConnection: close\r\n\r\n";

bool send_all(int socket, std::string_view bytes, Wait const& wait) {
    while (!bytes.empty()) {
        if (!wait_ready(socket, POLLOUT, wait)) return false;
        // MSG_NOSIGNAL turns a peer that has gone into an error; a SIGPIPE would end the whole
        // process.
        auto size = send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (size < 0 && errno != EAGAIN) return false;
        // After EAGAIN the size is -1. It counts as nothing sent, and the loop waits again.
        bytes.remove_prefix(std::max<ssize_t>(size, 0));
    }
    return true;
}

// What a client has asked for.
struct ProxyRequest {
    std::string inbound;
    Address destination;
    std::string first_bytes;  // that the client has already sent for the destination
    // Empty for plain HTTP, where the first reply comes from the destination. serve() also tells
    // by this whether it may still answer with an error.
    std::string grant;        // the reply to a client that wants one before it sends anything
};

// Reads the beginning of a client's connection.
class RequestReader {
public:
    RequestReader(int client, Wait const& wait) : client_(client), wait_(wait) {}

    std::optional<ProxyRequest> read() {
        if (!have(1)) return std::nullopt;
        // 5 is the version byte of SOCKS5; an HTTP request begins with the letters of its method.
        return received_[0] == 5 ? read_socks() : read_http();
    }

private:
    // Makes sure that at least `size` bytes are in the buffer. More may arrive, and they stay
    // there for the next step.
    bool have(std::size_t size) {
        while (received_.size() < size)
            if (!receive()) return false;
        return true;
    }

    bool receive() {
        std::array<char, 4096> piece;
        if (received_.size() > largest_head || !wait_ready(client_, POLLIN, wait_)) return false;
        auto size = recv(client_, piece.data(), piece.size(), 0);
        if (size > 0) received_.append(piece.data(), size);
        return size > 0;
    }

    // Callers need have() first: with too few bytes this returns a shorter text, and indexing into
    // it would go wrong.
    std::string take(std::size_t size) {
        auto taken = received_.substr(0, size);
        received_.erase(0, size);
        return taken;
    }

    // Version, methods; then version, command, reserved, kind of address, address, port.
    std::optional<ProxyRequest> read_socks() {
        // The second byte counts the methods that follow: with 2 of them the greeting has 4 bytes.
        // The cast keeps counts above 127 from turning negative.
        if (!have(2) || !have(2 + static_cast<unsigned char>(received_[1]))) return std::nullopt;
        take(2 + static_cast<unsigned char>(received_[1]));
        // Chooses method 0, no authentication. The length is given because the text contains a
        // null byte. The five bytes awaited are the four fixed ones and the first of the address,
        // which for a name is its length.
        if (!send_all(client_, {"\5\0", 2}, wait_) || !have(5)) return std::nullopt;
        auto command = received_[1], kind = received_[3];
        take(4);
        std::string host;
        if (kind == 3) {
            auto length = static_cast<unsigned char>(take(1)[0]);
            // The two extra bytes, here and below, are the port after the address.
            if (!have(length + 2)) return std::nullopt;
            host = take(length);
        } else {
            std::array<char, INET6_ADDRSTRLEN> text{};
            // Kind 1 is an IPv4 address of 4 bytes; what is neither that nor a name is read as
            // IPv6, with 16.
            auto size = kind == 1 ? 4 : 16;
            if (!have(size + 2)) return std::nullopt;
            inet_ntop(kind == 1 ? AF_INET : AF_INET6, take(size).data(), text.data(), text.size());
            host = text.data();
        }
        auto port = take(2);
        // Version, code, reserved, then an IPv4 address and a port of zeros: ten bytes. Code 0
        // grants, 7 says that the command isn't supported.
        auto answer = [](char code) { return std::string{5, code, 0, 1, 0, 0, 0, 0, 0, 0}; };
        if (command != 1) {  // only connections; no datagrams
            send_all(client_, answer(7), wait_);
            return std::nullopt;
        }
        // The high byte comes first: 1 and 187 make 1 * 256 + 187 = 443. Without the casts 187
        // could be a negative char and spoil the upper bits.
        auto number = static_cast<std::uint16_t>(static_cast<unsigned char>(port[0]) << 8 |
                                                 static_cast<unsigned char>(port[1]));
        // By now the greeting and the request have been taken out of received_, so what is left is
        // meant for the destination.
        return ProxyRequest{"Socks5", {host, number}, received_, answer(0)};
    }

    std::optional<ProxyRequest> read_http() {
        std::size_t end;
        while ((end = received_.find("\r\n\r\n")) == received_.npos)
            if (!receive()) return std::nullopt;
        // Takes the blank line too, which leaves in received_ only what follows the head.
        auto head = take(end + 4);
        auto first_line = head.substr(0, head.find("\r\n"));
        auto method = first_line.substr(0, first_line.find(' '));
        // A line without a space is all method. The minimum then keeps the start within the line,
        // where substr() would otherwise throw.
        auto target = first_line.substr(std::min(method.size() + 1, first_line.size()));
        // Cuts off the HTTP version, which stands after the last space.
        target = target.substr(0, target.rfind(' '));
        if (method == "CONNECT")
            return ProxyRequest{"HTTPS", address_in(target, 443), received_,
                                "HTTP/1.1 200 Connection established\r\n\r\n"};

        constexpr std::string_view scheme = "http://";
        if (!target.starts_with(scheme)) {
            send_all(client_, "HTTP/1.1 400 Bad Request\r\nContent-Length: 0\r\nConnection: close\r\n\r\n",
                     wait_);
            return std::nullopt;
        }
        auto slash = target.find('/', scheme.size());
        auto path = slash == target.npos ? "/" : target.substr(slash);
        auto host = target.substr(scheme.size(), slash == target.npos ? slash : slash - scheme.size());
        // One request for each connection, so that nothing after this one needs to be understood.
        auto request = fmt::format("{} {} HTTP/1.1\r\nConnection: close\r\n", method, path);
        // Starts behind the first line and its line break. `end` is where the last header line
        // stops, so the blank line isn't visited, and a head without headers skips the loop.
        for (std::size_t at = first_line.size() + 2; at < end;) {
            auto line = head.substr(at, head.find("\r\n", at) - at);
            at += line.size() + 2;
            // Left out are the lines that concern only the hop to this proxy; the request already
            // has a Connection line of its own.
            if (!is_for_proxy(line)) request += line + "\r\n";
            if (strncasecmp(line.c_str(), "Host:", 5) == 0)
                host = trimmed(std::string_view(line).substr(5));  // it counts more than the address
        }
        // The blank line closes the new head. Then comes as much of the body as has arrived;
        // relay() carries the rest.
        return ProxyRequest{"HTTP", address_in(host, 80), request + "\r\n" + received_, ""};
    }

    static bool is_for_proxy(std::string_view line) {
        auto name = std::string(line.substr(0, line.find(':')));
        return strcasecmp(name.c_str(), "Connection") == 0 || strncasecmp(name.c_str(), "Proxy-", 6) == 0;
    }

    static Address address_in(std::string_view authority, std::uint16_t usual_port) {
        // The port follows the last colon, unless the text ends with a bracket: "[::1]:8443" has
        // port 8443, while "[::1]" gets the usual one. A port that isn't a valid number becomes 0.
        auto const colon = authority.ends_with(']') ? authority.npos : authority.rfind(':');
        auto const port = colon == authority.npos
                              ? usual_port
                              : parse_decimal<std::uint16_t>(authority.substr(colon + 1)).value_or(0);
        return {std::string(without_brackets(authority.substr(0, colon))), port};
    }

    int const client_;
    Wait const& wait_;
    std::string received_;
};

// One direction of a connection. Each has a buffer, so that one that is stuck doesn't hold up the other.
class Flow {
public:
    Flow(int from, int to) : from_(from), to_(to) {}

    // Asks for more only once the buffer is empty, so a slow receiver holds back the sender and at
    // most 64 KiB wait here.
    short wants_from() const { return begin_ == end_ && !ended_ ? POLLIN : 0; }
    short wants_to() const { return begin_ < end_ ? POLLOUT : 0; }
    bool ended() const { return ended_; }

    // Moves what can move at once, and says how much was written; nothing if an end is broken.
    std::optional<std::size_t> move() {
        if (begin_ == end_ && !ended_) {
            auto size = recv(from_, buffer_.data(), buffer_.size(), MSG_DONTWAIT);
            if (size < 0) return errno == EAGAIN ? std::optional<std::size_t>(0) : std::nullopt;
            begin_ = 0;
            end_ = size;
            if (size == 0) {
                ended_ = true;
                // Passes the end on while the opposite direction stays open, so that a client that
                // has finished sending still gets its reply. Nothing is cut off, as reading
                // happens only when all earlier bytes have been sent.
                shutdown(to_, SHUT_WR);
            }
        }
        if (begin_ == end_) return 0;
        // May send only a part. The rest stays between begin_ and end_ for the next call.
        auto size = send(to_, buffer_.data() + begin_, end_ - begin_, MSG_DONTWAIT | MSG_NOSIGNAL);
        if (size < 0) return errno == EAGAIN ? std::optional<std::size_t>(0) : std::nullopt;
        begin_ += size;
        return size;
    }

private:
    int const from_, to_;
    std::array<char, 64 << 10> buffer_;
    std::size_t begin_ = 0, end_ = 0;
    bool ended_ = false;
};

// Runs until both directions have ended, one breaks, or the connection is closed from elsewhere,
// which `closed` reports to the same poll().
void relay(int client, int server, Connection& connection) {
    Flow up(client, server), down(server, client);
    WaitDescriptor closed(connection.open());
    while (!up.ended() || !down.ended()) {
        // Each socket is the source of one flow and the target of the other, so its events combine
        // both.
        std::array<pollfd, 3> polled{{{client, static_cast<short>(up.wants_from() | down.wants_to()), 0},
                                      {server, static_cast<short>(down.wants_from() | up.wants_to()), 0},
                                      {closed.get(), POLLIN, 0}}};
        // An end that has hung up is reported again and again, wanted or not.
        for (auto& end : polled)
            if (end.events == 0) end.fd = -1;
        if (poll(polled.data(), polled.size(), -1) < 0 || polled[2].revents) return;
        // Both flows may try after any event, since neither reading nor sending waits.
        auto sent = up.move(), received = down.move();
        if (!sent || !received) return;
        connection.count(*sent, *received);
    }
}

// `ask` is getpeername or getsockname. The structure has room for both families, and the port is
// at the same offset in both, so sin6_port also serves for IPv4.
Address address_of(int socket, int (*ask)(int, sockaddr*, socklen_t*)) {
    sockaddr_in6 address{};
    socklen_t size = sizeof address;
    ask(socket, reinterpret_cast<sockaddr*>(&address), &size);
    std::array<char, INET6_ADDRSTRLEN> text{};
    if (address.sin6_family == AF_INET6)
        inet_ntop(AF_INET6, &address.sin6_addr, text.data(), text.size());
    else
        inet_ntop(AF_INET, &reinterpret_cast<sockaddr_in&>(address).sin_addr, text.data(), text.size());
    return {text.data(), ntohs(address.sin6_port)};
}

// Connects to the destination itself; the route's node only decides whether that is allowed. A
// node that doesn't answer fails at once with the text of a time-out, without the wait. The chain
// must not be empty.
Result<Descriptor> dial(Route const& route, std::string const& destination, Wait const& wait) {
    if (route.chain.front().starts_with("REJECT")) return fail("rejected by a rule");
    if (!route.answers) return fail("{} connect error: i/o timeout", route.server);
    return http::connect(destination, "", wait);
}

// CONNECT and SOCKS are granted before anything is tried. If it then fails, the connection just ends.
void serve(ProxyPort::Needs const& core, Descriptor const& client) {
    auto const& stopping = core.stopping;
    auto const request = RequestReader(client.get(), stopping).read();
    if (!request || !send_all(client.get(), request->grant, stopping)) return;
    auto const refuse = [&] {
        // A client with a grant already takes what comes for the destination's bytes, so an error
        // page would corrupt its stream.
        if (request->grant.empty()) send_all(client.get(), bad_gateway, stopping);
    };
    auto const route = core.route_to(request->destination);
    if (!route) return refuse();

    auto const& [host, port] = request->destination;
    auto const& [rule, chain, server_of_node, _] = *route;
    // An IPv6 address gets brackets to set its colons apart from the port's, as in "[::1]:443".
    auto const name =
        host.contains(':') ? fmt::format("[{}]:{}", host, port) : fmt::format("{}:{}", host, port);
    auto const source = address_of(client.get(), getpeername);
    auto const way = fmt::format("{}:{} --> {}", source.host, source.port, name);
    auto const server = dial(*route, name, stopping);
    if (!server) {
        core.output.log(Level::warning, fmt::format("[TCP] dial {} (match {}/{}) {} error: {}", chain.back(),
                                                    rule.type, rule.payload, way, server.failure().full()));
        return refuse();
    }
    core.output.log(
        Level::info,
        fmt::format("[TCP] {} match {} using {}", way,
                    rule.payload.empty() ? rule.type : fmt::format("{}({})", rule.type, rule.payload),
                    chain.size() == 1 ? chain[0] : fmt::format("{}[{}]", chain.back(), chain.front())));
    // Made only after the dial has succeeded. From here on the waits use connection.open() in
    // place of `stopping`, so that closing this one connection ends them.
    Connection connection(core.connections,
                          {.inbound = request->inbound,
                           .source = source,
                           .destination = request->destination,
                           .listener = address_of(client.get(), getsockname),
                           .rule = rule,
                           .chain = chain,
                           .remote = server_of_node.empty() ? host : server_of_node},
                          stopping);
    if (!send_all(server->get(), request->first_bytes, connection.open())) return;
    // relay() counts only what it moves itself, so these bytes are added here.
    connection.count(request->first_bytes.size(), 0);
    relay(client.get(), server->get(), connection);
}
}  // namespace

ProxyPort::ProxyPort(http::Listener listener, Needs const& needs)
    : listener_(std::move(listener)), thread_("proxy-port", [this, needs](Wait const& stopping) {
          // The task owns its socket and a copy of `needs`, and doesn't touch the port, which it
          // may outlive. The objects that `needs` refers to must last until the tasks are done.
          while (auto client = listener_.accept(stopping))
              needs.threads.run([needs, socket = client.take()] { serve(needs, socket); });
      }) {}

}  // namespace tolmo::standin
