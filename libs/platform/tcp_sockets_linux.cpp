/*
 * Finds the owner of a local TCP connection's client end in the kernel's socket tables, and tells
 * whether a process holds that socket. The inode links the two: find_local_client() reads it from
 * the table, and has_socket() looks for it among the links in the process's fd folder.
 */
#include <filesystem>
#include <fstream>
#include <sstream>

#include <fmt/format.h>
#include <netinet/in.h>

#include "platform/tcp_sockets.h"

namespace tolmo {

namespace {

// The heading line is skipped without a special case, as its words can't be read as numbers and so
// `columns` fails.
std::optional<TcpSocket> find_in(char const* table, std::string const& client, std::string const& server) {
    std::ifstream lines(table);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream columns(line);
        std::string skipped, local, remote;
        TcpSocket socket{};
        columns >> skipped >> local >> remote;
        for (int i = 0; i < 4; ++i) columns >> skipped;  // state, queues and timers
        columns >> socket.user >> skipped >> socket.inode;
        if (columns && local == client && remote == server) return socket;
    }
    return std::nullopt;
}

}  // namespace

std::optional<TcpSocket> find_local_client(std::uint16_t client_port, std::uint16_t server_port) {
    // The second table has the sockets that serve both versions of the protocol.
    for (auto const& [table, prefix] :
         {std::pair("/proc/net/tcp", ""), std::pair("/proc/net/tcp6", "0000000000000000FFFF0000")}) {
        // The tables show the address as a number in the machine's byte order: on a little-endian
        // one, port 7897 is listed as "0100007F:1ED9".
        auto listed = [&](std::uint16_t port) {
            return fmt::format("{}{:08X}:{:04X}", prefix, htonl(INADDR_LOOPBACK), port);
        };
        // The server's end is listed with both addresses swapped, so this order finds the
        // client's.
        if (auto found = find_in(table, listed(client_port), listed(server_port))) return found;
    }
    return std::nullopt;
}

bool has_socket(pid_t process, TcpSocket const& socket) {
    auto const name = fmt::format("socket:[{}]", socket.inode);
    // If the folder can't be read, or the process is gone, the loop ends and the answer is false.
    std::error_code failed;
    std::filesystem::directory_iterator file(fmt::format("/proc/{}/fd", process), failed);
    for (; !failed && file != std::filesystem::directory_iterator(); file.increment(failed))
        if (std::error_code closed; read_symlink(file->path(), closed) == name) return true;
    return false;
}

}  // namespace tolmo
