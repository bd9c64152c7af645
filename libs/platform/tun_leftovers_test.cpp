#include "platform/tun_leftovers.h"

#include <gmock/gmock.h>

#include "platform/child.h"

namespace tolmo {
namespace {

using testing::HasSubstr;
using testing::Not;

std::string shell(std::string const& commands) {
    auto const run =
        run_program({.path = "sh", .arguments = {"-ec", commands}}, Wait(std::chrono::seconds(20)));
    EXPECT_TRUE(run && run->code == 0) << (run ? run->err : run.failure().full());
    return run ? run->out : "";
}

// As the core makes them for the table 2022 when IPv6 is off.
constexpr char core_rules[] = R"(
    ip rule add priority 9000 to 198.18.0.0/30 lookup 2022
    ip rule add priority 9001 iif tolmo0 goto 9010
    ip rule add priority 9002 not iif lo lookup 2022
    ip rule add priority 9010 nop
    ip -6 rule add priority 9000 unreachable
)";

TEST(TunLeftovers, GoOnceTheDeviceIsGone) {
    shell(core_rules);
    // Other programs' rules, some between, above and below the core's.
    shell(R"(
        ip rule add priority 8999 fwmark 7 lookup 77
        ip rule add priority 9011 fwmark 7 goto 9020
        ip rule add priority 9020 nop
        ip link add tolmo0 type veth
        ip link set tolmo0 up
        ip route add default dev tolmo0 table 2022)");
    auto const list = "ip rule; ip -6 rule";
    auto const working = shell(list);
    ASSERT_TRUE(remove_tun_leftovers());
    EXPECT_EQ(shell(list), working);

    shell("ip link del tolmo0");
    ASSERT_TRUE(remove_tun_leftovers());
    auto const left = shell(list);
    for (auto const* own : {"2022", "tolmo0", "9010:", "unreachable"}) EXPECT_THAT(left, Not(HasSubstr(own)));
    for (auto const* other : {"8999:", "9011:", "9020:"}) EXPECT_THAT(left, HasSubstr(other));
    shell("for priority in 8999 9011 9020; do ip rule del priority $priority; done");
}

}  // namespace
}  // namespace tolmo
