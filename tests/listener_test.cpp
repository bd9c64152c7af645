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
            {{"request", Mapping{{"address", "localhost:7897"}, {"transports", transports}}}});
    };
    EXPECT_EQ(probe(List::of("tcp", "udp")), Value(Mapping{{"status", "available"}}));
    auto other = try_listen(*SocketAddress::parse("127.0.0.1:7897"), ListenerTransport::Udp).take();
    EXPECT_EQ(probe(List::of("tcp", "udp")),
              Value(Mapping{{"status", "conflict"}, {"port", 7897}, {"transport", "udp"}}));
    EXPECT_EQ(program.call_in_vain("probe_listener", {{"request", Mapping{{"address", "localhost:7897"}}}}),
              Value("invalid args `request` for command `probe_listener`: missing field `transports`"));
}

}  // namespace
}  // namespace tolmo
