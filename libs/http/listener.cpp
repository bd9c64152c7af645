#include "http/listener.h"

#include <chrono>
#include <cstring>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include "base/system_error.h"

namespace tolmo::http {

using namespace std::chrono_literals;

namespace {
constexpr int queue = 512;

// SO_PASSRIGHTS, an option of Linux 6.16 that older headers lack.
constexpr int pass_rights = 83;

// The file's number, or 0 if it isn't a socket.
std::uint64_t number_of(std::string const& file) {
    struct stat status{};
    return lstat(file.c_str(), &status) == 0 && S_ISSOCK(status.st_mode) ? status.st_ino : 0;
}
}  // namespace

Result<Listener> Listener::local(std::string path, mode_t mode) {
    sockaddr_un address{.sun_family = AF_UNIX};
    if (path.size() >= sizeof address.sun_path)
        return fail("the path of the socket \"{}\" is too long", path);
    std::memcpy(address.sun_path, path.data(), path.size());

    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (number_of(path) != 0) unlink(path.c_str());
    // Nobody here receives descriptors. One that a client passes would be closed by us, and closing a foreign TCP
    // socket can block for as long as its owner likes. Older systems don't know the option.
    int const no = 0;
    setsockopt(socket.get(), SOL_SOCKET, pass_rights, &no, sizeof no);
    // The file takes its mode over from the socket, so it is never more open than asked for. The
    // umask applies to that, hence chmod.
    if (!socket || fchmod(socket.get(), mode) != 0 ||
        bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
        chmod(path.c_str(), mode) != 0 || listen(socket.get(), queue) != 0)
        return SystemError().context("could not listen on \"{}\"", path);
    Listener listener(std::move(socket));
    listener.file_number_ = number_of(path);
    listener.file_ = std::move(path);
    return listener;
}

Result<Listener> Listener::tcp(std::string const& address, std::uint16_t port) {
    sockaddr_in v4{.sin_family = AF_INET, .sin_port = htons(port)};
    sockaddr_in6 v6{.sin6_family = AF_INET6, .sin6_port = htons(port)};
    auto is_v4 = inet_pton(AF_INET, address.c_str(), &v4.sin_addr) == 1;
    if (!is_v4 && inet_pton(AF_INET6, address.c_str(), &v6.sin6_addr) != 1)
        return fail("\"{}\" is not an address to listen on", address);

    Descriptor socket(::socket(is_v4 ? AF_INET : AF_INET6, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    int yes = 1;
    auto const* where = is_v4 ? reinterpret_cast<sockaddr*>(&v4) : reinterpret_cast<sockaddr*>(&v6);
    if (!socket || setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes) != 0 ||
        bind(socket.get(), where, is_v4 ? sizeof v4 : sizeof v6) != 0 || listen(socket.get(), queue) != 0)
        return SystemError().context("could not listen on {}, port {}", address, port);
    return Listener(std::move(socket));
}

Listener::Listener(Listener&& other) noexcept
    : socket_(std::move(other.socket_)),
      file_(std::exchange(other.file_, {})),
      file_number_(other.file_number_) {}

Listener::~Listener() {
    if (!file_.empty() && number_of(file_) == file_number_) unlink(file_.c_str());
}

std::uint16_t Listener::port() const {
    sockaddr_in6 address{};
    socklen_t size = sizeof address;
    getsockname(socket_.get(), reinterpret_cast<sockaddr*>(&address), &size);
    return ntohs(address.sin6_port);  // at the same place in both families
}

Result<Descriptor> Listener::accept(Wait const& wait) const {
    for (;;) {
        if (!wait_ready(socket_.get(), POLLIN, wait)) return wait.failure();
        Descriptor connection(accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
        if (connection) return connection;
        // The client has left again, or this process has too many files open for now.
        if (errno != EAGAIN && errno != ECONNABORTED && !sleep_for(50ms, wait)) return wait.failure();
    }
}

}  // namespace tolmo::http
