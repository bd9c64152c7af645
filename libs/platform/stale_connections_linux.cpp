/*
 * Waits for network moves and then shuts down those TCP connections of another process whose own
 * address the machine has lost. On each move, end() lists the process's open files, gets a
 * duplicate of each socket through the pidfd and compares its local address with the current ones.
 * Failures go to the callback and don't stop the watch.
 */
#include <array>

#include <netdb.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "base/folder.h"
#include "base/number.h"
#include "base/system_error.h"
#include "platform/network.h"
#include "platform/stale_connections.h"

namespace tolmo {

namespace {

// "192.168.1.2" or "fe80::1". Empty for a socket that is no TCP connection.
std::string own_address(int socket) {
    int type = 0;
    sockaddr_storage own{}, peer{};
    socklen_t type_size = sizeof type, own_size = sizeof own, peer_size = sizeof peer;
    std::array<char, NI_MAXHOST> text{};
    if (getsockopt(socket, SOL_SOCKET, SO_TYPE, &type, &type_size) != 0 || type != SOCK_STREAM ||
        getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &peer_size) != 0 ||
        getsockname(socket, reinterpret_cast<sockaddr*>(&own), &own_size) != 0 || own.ss_family == AF_UNIX ||
        getnameinfo(reinterpret_cast<sockaddr*>(&own), own_size, text.data(), text.size(), nullptr, 0,
                    NI_NUMERICHOST) != 0)
        return "";
    std::string_view address(text.data());
    if (address.starts_with("::ffff:")) address.remove_prefix(7);  // of a socket for both versions
    return std::string(address.substr(0, address.find('%')));
}

}  // namespace

// moves_ is declared last, so it is made after the members that its callback uses and destroyed
// before them.
StaleConnections::StaleConnections(pid_t program, std::function<void(std::string const&)> report)
    : program_(program),
      process_(static_cast<int>(syscall(SYS_pidfd_open, program, 0))),
      moves_([this, report = std::move(report)](NetworkMove, Wait const&) {
          if (auto const ended = end(); !ended)
              report(fmt::format("failed to end the core's connections from the earlier network: {}",
                                 ended.failure().full()));
      }) {}

Result<> StaleConnections::end() const {
    auto const addresses = own_addresses();
    // Connections from 127.x addresses stay, since they don't depend on a network.
    auto const is_stale = [&](int socket) {
        auto const address = own_address(socket);
        return !address.empty() && !address.starts_with("127.") && !addresses.contains(address);
    };
    for (auto const& file : TRY(list_folder(fmt::format("/proc/{}/fd", program_)))) {
        std::error_code closed;
        auto const number = parse_decimal<unsigned>(file.filename().native());
        if (!number || !read_symlink(file, closed).native().starts_with("socket:")) continue;
        // The duplicate refers to the same connection, so shutdown() below ends it for the program
        // as well, while closing the duplicate affects only this process.
        Descriptor const socket(static_cast<int>(syscall(SYS_pidfd_getfd, process_.get(), *number, 0)));
        if (!socket && errno == ESRCH) break;  // the program has ended
        // EBADF means that the program has closed the file since it was listed, which is normal.
        // Anything else, such as a lack of permission, ends the run with an error.
        if (!socket && errno != EBADF) return SystemError();
        if (socket && is_stale(socket.get())) shutdown(socket.get(), SHUT_RDWR);
    }
    return {};
}

}  // namespace tolmo
