/*
 * Subscribes to the kernel's messages about destroyed TCP sockets and has a socket filter drop
 * those that aren't about the watched server. The constructor either completes the whole setup or
 * leaves messages_ empty. wait_for_end() then sleeps until a message is there, and without a
 * subscription until the wait ends.
 */
#include <array>

#include <linux/filter.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <poll.h>
#include <sys/socket.h>

#include "platform/port_watch.h"

namespace tolmo {

// Of all sockets that are closed, the kernel's filter lets only the server's through. It is the one without another end;
// its connections have the same port.
PortWatch::PortWatch(std::uint16_t port) {
    constexpr auto id = sizeof(nlmsghdr) + offsetof(inet_diag_msg, id);
    // A wrong source port jumps 3 instructions ahead and a destination port other than 0 jumps 1,
    // both to the last line, which drops the message. The filter loads numbers in host byte order,
    // so `port` needs no conversion.
    std::array<sock_filter, 6> code{{
        BPF_STMT(BPF_LD | BPF_H | BPF_ABS, id + offsetof(inet_diag_sockid, idiag_sport)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, port, 0, 3),
        BPF_STMT(BPF_LD | BPF_H | BPF_ABS, id + offsetof(inet_diag_sockid, idiag_dport)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, 0, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, UINT32_MAX),
        BPF_STMT(BPF_RET | BPF_K, 0),
    }};
    sock_fprog const filter{code.size(), code.data()};
    Descriptor socket(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_SOCK_DIAG));
    sockaddr_nl const address{.nl_family = AF_NETLINK, .nl_pad = 0, .nl_pid = 0, .nl_groups = 0};
    auto set = [&](int level, int option, auto const& value) {
        return setsockopt(socket.get(), level, option, &value, sizeof value) == 0;
    };
    // The filter has to be in place before the groups are joined, or messages about other sockets
    // could already be queued.
    if (socket && set(SOL_SOCKET, SO_ATTACH_FILTER, filter) &&
        bind(socket.get(), reinterpret_cast<sockaddr const*>(&address), sizeof address) == 0 &&
        set(SOL_NETLINK, NETLINK_ADD_MEMBERSHIP, int{SKNLGRP_INET_TCP_DESTROY}) &&
        set(SOL_NETLINK, NETLINK_ADD_MEMBERSHIP, int{SKNLGRP_INET6_TCP_DESTROY}))
        messages_ = std::move(socket);
}

bool PortWatch::wait_for_end(Wait const& wait) const {
    if (!messages_) return sleep_for(Duration::max(), wait);
    if (!wait_ready(messages_.get(), POLLIN, wait)) return false;
    // Empties the queue, so that one end doesn't wake the next call again. ENOBUFS means that
    // messages were lost, not that none are left.
    std::array<char, 8192> ignored;
    while (recv(messages_.get(), ignored.data(), ignored.size(), 0) > 0 || errno == ENOBUFS) continue;
    return true;
}

}  // namespace tolmo
