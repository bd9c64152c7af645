#include <sstream>

#include <poll.h>

#include "base/files.h"
#include "base/system_error.h"
#include "platform/listening.h"

namespace tolmo {

namespace {

// One address in the two forms of the system.
union SystemAddress {
    sockaddr any;
    sockaddr_in v4;
    sockaddr_in6 v6;

    explicit SystemAddress(SocketAddress const& address) : v6{} {
        if (address.ip.family == AF_INET) {
            v4 = {.sin_family = AF_INET, .sin_port = htons(address.port), .sin_addr = {}, .sin_zero = {}};
            std::memcpy(&v4.sin_addr, &address.ip.bytes, sizeof v4.sin_addr);
        } else {
            v6 = {.sin6_family = AF_INET6,
                  .sin6_port = htons(address.port),
                  .sin6_flowinfo = 0,
                  .sin6_addr = address.ip.bytes,
                  .sin6_scope_id = address.scope};
        }
    }
    socklen_t size() const { return any.sa_family == AF_INET ? sizeof v4 : sizeof v6; }
};

Descriptor open_socket(SocketAddress const& address, ListenerTransport transport) {
    auto type = transport == ListenerTransport::Tcp ? SOCK_STREAM : SOCK_DGRAM;
    return Descriptor(socket(address.ip.family, type | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
}

bool set_option(Descriptor const& socket, int level, int option, int value) {
    return setsockopt(socket.get(), level, option, &value, sizeof value) == 0;
}

// As the kernel lists it: each 32 bits of the address as a number.
std::string in_hexadecimal(SocketAddress const& address) {
    std::string text;
    for (std::size_t part = 0; part < (address.ip.family == AF_INET ? 1 : 4); ++part)
        text += fmt::format("{:08X}", address.ip.bytes.s6_addr32[part]);
    return fmt::format("{}:{:04X}", text, address.port);
}

Result<std::optional<uid_t>> find_listening_user(SocketAddress const& address) {
    std::istringstream sockets(
        TRY(read_bytes(address.ip.family == AF_INET ? "/proc/net/tcp" : "/proc/net/tcp6")
                .context("failed to list the listening sockets")));
    for (std::string line; std::getline(sockets, line);) {
        std::istringstream fields(line);
        std::string number, local, peer, state, queues, timer, retries;
        uid_t user = 0;
        fields >> number >> local >> peer >> state >> queues >> timer >> retries >> user;
        if (fields && state == "0A" && local == in_hexadecimal(address)) return user;
    }
    return std::nullopt;
}

}  // namespace

Result<Descriptor> try_listen(SocketAddress const& address, ListenerTransport transport) {
    SystemAddress const to(address);
    bool is_tcp = transport == ListenerTransport::Tcp;
    auto socket = open_socket(address, transport);
    // Without SO_REUSEADDR, a former server's connections in TIME_WAIT keep its port for a minute.
    // For UDP the same option would let two servers share a port.
    bool listens = socket &&
                   (address.ip.family == AF_INET || set_option(socket, IPPROTO_IPV6, IPV6_V6ONLY, 1)) &&
                   set_option(socket, SOL_SOCKET, SO_REUSEADDR, is_tcp) &&
                   bind(socket.get(), &to.any, to.size()) == 0 && (!is_tcp || listen(socket.get(), 1) == 0);
    if (!listens) return SystemError();
    return socket;
}

bool refuses_connections(SocketAddress const& address, Wait const& wait) {
    SystemAddress const to(address);
    auto socket = open_socket(address, ListenerTransport::Tcp);
    if (connect(socket.get(), &to.any, to.size()) == 0) return false;
    if (errno != EINPROGRESS) return errno == ECONNREFUSED;
    int error = 0;
    socklen_t size = sizeof error;
    return wait_ready(socket.get(), POLLOUT, wait) &&
           getsockopt(socket.get(), SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == ECONNREFUSED;
}

Result<> check_own_server(SocketAddress const& address) {
    // The kernel gives a connection to the most specific one. One for all addresses of version 6 mostly takes both.
    for (auto const& ip : {address.ip, IpAddress{.family = address.ip.family}, IpAddress{.family = AF_INET6}})
        if (auto const user = TRY(find_listening_user({ip, address.port}))) {
            if (*user == geteuid()) return {};
            return fail("port {} of this machine belongs to another user's program", address.port);
        }
    return fail("nothing listens at port {} of this machine", address.port);
}

}  // namespace tolmo
