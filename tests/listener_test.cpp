/*
 * Asks the running program whether a listener can open at an address, first with the port free,
 * then with its UDP side taken by the test itself.
 */
#include <gtest/gtest.h>

#include "platform/listening.h"
#include "tests/driven_program.h"

namespace tolmo {
namespace {

TEST(Listeners, AreTriedWhereThePageAsks) {
    DrivenProgram program;
    auto probe = [&](Value transports) {
        return program.call(
            "probe_listener",
            {{"request", Mapping{{"address", "localhost:7900"}, {"transports", transports}}}});
    };
    EXPECT_EQ(probe(List::of("tcp", "udp")), Value(Mapping{{"status", "available"}}));
    // Held until the test ends. TCP stays free, so the conflict must name UDP although both were
    // asked for.
    auto other = try_listen(*SocketAddress::parse("127.0.0.1:7900"), ListenerTransport::Udp).take();
    EXPECT_EQ(probe(List::of("tcp", "udp")),
              Value(Mapping{{"status", "conflict"}, {"port", 7900}, {"transport", "udp"}}));
    EXPECT_EQ(program.call_in_vain("probe_listener", {{"request", Mapping{{"address", "localhost:7900"}}}}),
              Value("invalid args `request` for command `probe_listener`: missing field `transports`"));
}

}  // namespace
}  // namespace tolmo
