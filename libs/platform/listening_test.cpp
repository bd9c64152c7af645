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
    auto const any_port = *SocketAddress::parse("127.0.0.1:0");
    auto own = try_listen(any_port, ListenerTransport::Tcp).take();
    auto const port = port_of(own);
    EXPECT_TRUE(check_own_server(port));
    own = Descriptor();
    EXPECT_FALSE(check_own_server(port));

    if (seteuid(1000) != 0) GTEST_SKIP() << "no second user";
    auto const others = try_listen(any_port, ListenerTransport::Tcp).take();
    ASSERT_EQ(seteuid(0), 0);
    auto const refused = check_own_server(port_of(others));
    ASSERT_FALSE(refused);
    EXPECT_TRUE(refused.failure().full().contains("another user's program")) << refused.failure().full();
}

}  // namespace
}  // namespace tolmo
