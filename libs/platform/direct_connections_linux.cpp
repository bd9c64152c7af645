/*
 * Asks the kernel over netlink for the TCP sockets, picks those that a program here opened past
 * the TUN device, and has the kernel destroy them one by one. What to spare is judged from the
 * socket itself, the listening ports, the core's open files and the present route to the remote
 * address. The whole list is read first, because a listener may come after the connections to its
 * port.
 */
#include "platform/direct_connections.h"

#include <algorithm>
#include <fstream>
#include <map>
#include <set>

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/tcp.h>

#include "base/folder.h"
#include "base/system_error.h"
#include "platform/netlink.h"
#include "platform/network.h"

namespace tolmo {

namespace {

struct Socket {
    inet_diag_msg header;
    bool is_marked;

    bool is_server() const { return header.idiag_state == TCP_LISTEN; }
    std::uint16_t port() const { return ntohs(header.id.idiag_sport); }
    IpAddress local() const { return address(header.id.idiag_src); }
    IpAddress remote() const { return address(header.id.idiag_dst); }

private:
    // A socket for both versions has "::ffff:192.0.2.1".
    IpAddress address(__be32 const (&words)[4]) const {
        // An IPv4 address fills only the first of the four words, or the last if it is mapped into
        // IPv6. Both forms end up as the same plain IPv4 address, so the family can be compared
        // with the wanted one.
        IpAddress found{.family = header.idiag_family};
        std::memcpy(&found.bytes, words, sizeof words);
        if (found.family == AF_INET6 && IN6_IS_ADDR_V4MAPPED(&found.bytes)) {
            found = {.family = AF_INET};
            std::memcpy(&found.bytes, &words[3], sizeof words[3]);
        } else if (found.family == AF_INET) {
            std::memset(found.bytes.s6_addr + sizeof words[0], 0, sizeof words - sizeof words[0]);
        }
        return found;
    }
};

Result<std::vector<Socket>> list_sockets(Netlink const& kernel) {
    std::vector<Socket> sockets;
    // Both versions are listed even though one is to be ended: an IPv4 connection of a socket for
    // both versions appears under AF_INET6.
    for (std::uint8_t const family : {AF_INET, AF_INET6}) {
        inet_diag_req_v2 request{.sdiag_family = family, .sdiag_protocol = IPPROTO_TCP};
        // The request holds a bit for each state: TCP_LISTEN is 10 and sets 1024. Listeners are
        // needed for their ports only.
        for (int const state :
             {TCP_ESTABLISHED, TCP_SYN_SENT, TCP_FIN_WAIT1, TCP_FIN_WAIT2, TCP_CLOSE_WAIT, TCP_LISTEN})
            request.idiag_states |= 1U << state;
        for (auto const& reply :
             TRY(kernel.ask(netlink_message(SOCK_DIAG_BY_FAMILY, NLM_F_DUMP, bytes_of(request)))))
            sockets.push_back({header_of<inet_diag_msg>(reply),
                               number_in(reply, sizeof(inet_diag_msg), INET_DIAG_MARK).value_or(0) != 0});
    }
    return sockets;
}

std::set<std::string> open_files_of(pid_t process) {
    std::set<std::string> files;
    std::error_code closed;
    // A file can be closed between the listing and the reading. The error code then yields an
    // empty name instead of an exception.
    for (auto const& file : list_folder(fmt::format("/proc/{}/fd", process)).value_or({}))
        files.insert(read_symlink(file, closed));
    return files;
}

// From these, the kernel gives a program a port that asks for none.
std::pair<unsigned, unsigned> client_ports() {
    // These values stay if the file can't be opened.
    std::pair<unsigned, unsigned> range{32768, 60999};
    std::ifstream("/proc/sys/net/ipv4/ip_local_port_range") >> range.first >> range.second;
    return range;
}

}  // namespace

Result<> end_direct_connections(int family, std::string const& tun_device, pid_t core) {
    Netlink const kernel(NETLINK_SOCK_DIAG);
    auto const sockets = TRY(list_sockets(kernel).context("failed to list the open connections"));
    std::set<std::uint16_t> served_ports;
    for (auto const& socket : sockets)
        if (socket.is_server()) served_ports.insert(socket.port());
    auto const [lowest, highest] = client_ports();
    auto const device_addresses = addresses_of_interface(tun_device);
    auto const core_files = open_files_of(core);
    std::map<std::string, bool> leads_to_device;
    auto const is_direct = [&](Socket const& socket) {
        // The kernel doesn't tell who began a connection, so the local port decides. With the
        // range above, port 22 counts as a server's, and so does 40000 if something listens there;
        // 45000 without a listener is a client's.
        bool const came_from_outside =
            socket.port() < lowest || socket.port() > highest || served_ports.contains(socket.port());
        auto const remote = socket.remote();
        if (socket.is_server() || remote.family != family || came_from_outside || socket.is_marked ||
            socket.header.id.idiag_if != 0 || device_addresses.contains(socket.local().text()) ||
            core_files.contains(fmt::format("socket:[{}]", socket.header.idiag_inode)))
            return false;
        // Many connections can share a remote address, so its route is looked up once. If that
        // fails, the entry stays false and the connections are kept.
        auto const [known, is_new] = leads_to_device.try_emplace(remote.text());
        if (is_new) {
            auto const route = find_route(remote);
            known->second = route && route->device == tun_device;
        }
        return known->second;
    };
    for (auto const& socket : sockets) {
        if (!is_direct(socket)) continue;
        // The family and id are the kernel's own, not the unmapped ones, or a mapped socket
        // wouldn't be found. The id includes the cookie from the listing, which keeps a newer
        // socket with the same addresses and ports from being hit.
        inet_diag_req_v2 const request{.sdiag_family = socket.header.idiag_family,
                                       .sdiag_protocol = IPPROTO_TCP,
                                       .idiag_states = UINT32_MAX,
                                       .id = socket.header.id};
        auto const ended = kernel.ask(netlink_message(SOCK_DESTROY, NLM_F_ACK, bytes_of(request)));
        // ENOENT means that the connection ended by itself since the listing. Another error stops
        // the loop, and what was ended before stays ended.
        if (!ended && !is_system_error(ended.failure(), ENOENT))
            return ended.failure().context("failed to end the connections from before TUN mode");
    }
    return {};
}

}  // namespace tolmo
