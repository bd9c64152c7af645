/*
 * Checks PortWatch with real listeners on the IPv4 and IPv6 loopback addresses: closing a
 * neighbour must go unnoticed, closing the watched server must not.
 */
#include "platform/port_watch.h"

#include <gtest/gtest.h>

#include "platform/listening.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;

TEST(PortWatchTest, NoticesTheEndOfItsServerAndOfNothingElse) {
    // No port is used twice: the kernel may tell late of the server before.
    for (auto const& [address, port] : {std::pair("127.0.0.1", 20001), {"::1", 20003}}) {
        SocketAddress const place{*IpAddress::parse(address), std::uint16_t(port)};
        auto server = try_listen(place, ListenerTransport::Tcp).take();
        // It takes the next port, 20002 or 20004, hence the gap between the ports above.
        auto other = try_listen({place.ip, std::uint16_t(port + 1)}, ListenerTransport::Tcp).take();
        PortWatch const watch(place.port);
        EXPECT_FALSE(refuses_connections(place, Wait(5min)));
        other.close();
        // This wait runs out in full, so it is short.
        EXPECT_FALSE(watch.wait_for_end(Wait(100ms))) << address;
        server.close();
        EXPECT_TRUE(watch.wait_for_end(Wait(5min))) << address;
    }
}

}  // namespace
}  // namespace tolmo
