/*
 * Lets StaleConnections watch the test's own process while a shell script changes virtual network
 * devices. One connection uses the cable's address and the other stays on the loopback address.
 * The steps build on each other: a short unplugging and a second network beside the first must
 * leave the connection alone, and only the actual change may end it.
 */
#include "platform/stale_connections.h"

#include <array>

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "platform/address.h"
#include "tests/support/eventually.h"
#include "tests/support/own_machine.h"
#include "tests/support/shell_script.h"

namespace tolmo {
namespace {

// A connection of this process with itself, both ends of which have this address.
class Connection {
public:
    // Port 0 lets the kernel choose one, which getsockname() then reads for connect(). The
    // connection is completed from the backlog, so a single thread can connect first and accept
    // afterwards.
    explicit Connection(std::string_view address) {
        Descriptor const server(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        sockaddr_in place{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {}, .sin_zero = {}};
        std::memcpy(&place.sin_addr, &IpAddress::parse(address)->bytes, sizeof place.sin_addr);
        auto* const name = reinterpret_cast<sockaddr*>(&place);
        socklen_t size = sizeof place;
        EXPECT_EQ(bind(server.get(), name, size), 0);
        EXPECT_EQ(listen(server.get(), 1), 0);
        getsockname(server.get(), name, &size);
        EXPECT_EQ(connect(ends_[0].get(), name, size), 0);
        ends_[1] = Descriptor(accept4(server.get(), nullptr, nullptr, SOCK_CLOEXEC));
    }
    // Nothing is ever sent here, so the socket becomes readable only by its end. The timeout of 0
    // makes this a mere look.
    bool has_ended() const {
        pollfd end{.fd = ends_[0].get(), .events = POLLIN, .revents = 0};
        return poll(&end, 1, 0) == 1;
    }

private:
    std::array<Descriptor, 2> ends_{Descriptor(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)), Descriptor()};
};

TEST(StaleConnections, EndOnceTheMachineIsInAnotherNetwork) {
    // The script below changes devices, addresses and routes, which must not touch the real
    // machine's.
    NEEDS_OWN_MACHINE;
    sh("/", R"(
        ip link add cable type veth
        ip link add wifi type veth
        ip link set cable up arp off
        ip addr add 10.9.0.1/24 dev cable
        ip route add default via 10.9.0.2)");
    Connection const by_cable("10.9.0.1"), within_machine("127.0.0.1");
    StaleConnections const stale(getpid(), [](std::string const& failure) { ADD_FAILURE() << failure; });

    // Taking the device down removes its routes but not its IPv4 address, so only the default
    // route is added again. The pauses give the watch time to act wrongly before the check.
    sh("/",
       "ip link set cable down; sleep 0.5; ip link set cable up; ip route add default via 10.9.0.2; sleep "
       "0.5");
    EXPECT_FALSE(by_cable.has_ended()) << "it was only unplugged for a moment";
    // The default route still leads through the cable.
    sh("/", "ip link set wifi up arp off; ip addr add 10.8.0.1/24 dev wifi; sleep 0.5");
    EXPECT_FALSE(by_cable.has_ended()) << "another network is beside it";
    sh("/", "ip link set cable down; ip route add default via 10.8.0.2");
    // The watch works on a thread of its own, so the end comes some time after the script.
    EXPECT_TRUE(eventually([&] { return by_cable.has_ended(); }));
    EXPECT_FALSE(within_machine.has_ended());
    sh("/", "ip link del cable; ip link del wifi");
}

}  // namespace
}  // namespace tolmo
