#include "platform/port_watch.h"

#include <gtest/gtest.h>

#include "platform/listening.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;

TEST(PortWatchTest, NoticesTheEndOfItsServerAndOfNothingElse) {
    for (auto const* address : {"127.0.0.1", "::1"}) {
        SocketAddress const place{*IpAddress::parse(address), 7897};
        auto server = try_listen(place, ListenerTransport::Tcp).take();
        auto other = try_listen({place.ip, 7898}, ListenerTransport::Tcp).take();
        PortWatch const watch(7897);
        EXPECT_FALSE(refuses_connections(place, Wait(10s)));
        other.close();
        EXPECT_FALSE(watch.wait_for_end(Wait(100ms))) << address;
        server.close();
        EXPECT_TRUE(watch.wait_for_end(Wait(10s))) << address;
        EXPECT_FALSE(watch.wait_for_end(Wait(100ms))) << address;
    }
}

}  // namespace
}  // namespace tolmo
