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

Result<> check_own_server(std::uint16_t port) {
    auto const listens_there = fmt::format(" 0100007F:{:04X} 00000000:0000 0A ", port);
    std::istringstream sockets(
        TRY(read_bytes("/proc/net/tcp").context("failed to list the listening sockets")));
    for (std::string line; std::getline(sockets, line);) {
        if (!line.contains(listens_there)) continue;
        std::istringstream fields(line);
        std::string skipped;
        for (int i = 0; i < 7; ++i) fields >> skipped;
        uid_t user = 0;
        if (fields >> user && user == geteuid()) return {};
        return fail("port {} of this machine belongs to another user's program", port);
    }
    return fail("nothing listens at port {} of this machine", port);
}

}  // namespace tolmo
