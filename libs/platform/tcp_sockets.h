// Whose the other end of a TCP connection on 127.0.0.1 is: every user of the machine can connect there.
//
//     auto const client = find_local_client(client_port, own_port);
//     if (client && client->user == geteuid()) …
#pragma once

#include <cstdint>
#include <optional>

#include <sys/types.h>

namespace tolmo {

struct TcpSocket {
    uid_t user;
    ino_t inode;
};

std::optional<TcpSocket> find_local_client(std::uint16_t client_port, std::uint16_t server_port);

// Whether that process has the socket open. Only root can tell for other users' processes.
bool has_socket(pid_t process, TcpSocket const& socket);

}  // namespace tolmo
