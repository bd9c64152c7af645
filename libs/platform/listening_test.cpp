#include "platform/listening.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <unistd.h>

#include "platform/address.h"

namespace tolmo {
namespace {

std::uint16_t port_of(Descriptor const& server) {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    getsockname(server.get(), reinterpret_cast<sockaddr*>(&address), &size);
    return ntohs(address.sin_port);
}

TEST(CheckOwnServer, RefusesAnotherUsersAndOneThatHasEnded) {
    auto const server_at = [](char const* address) {
        return try_listen(*SocketAddress::parse(address), ListenerTransport::Tcp).take();
    };
    auto const loopback = [](Descriptor const& server) {
        return SocketAddress{*IpAddress::parse("127.0.0.1"), port_of(server)};
    };
    for (char const* address : {"127.0.0.1:0", "0.0.0.0:0"}) {
        auto own = server_at(address);
        auto const place = loopback(own);
        EXPECT_TRUE(check_own_server(place)) << address;
        own = Descriptor();
        EXPECT_FALSE(check_own_server(place)) << address;
    }

    if (geteuid() != 0 || seteuid(1000) != 0) GTEST_SKIP() << "no second user";
    auto const others = server_at("127.0.0.1:0");
    ASSERT_EQ(seteuid(0), 0);
    auto const refused = check_own_server(loopback(others));
    ASSERT_FALSE(refused);
    EXPECT_TRUE(refused.failure().full().contains("another user's program")) << refused.failure().full();
}

}  // namespace
}  // namespace tolmo
