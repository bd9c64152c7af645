/*
 * Makes a killed core's rules by hand and checks that remove_tun_leftovers() touches nothing while
 * the table 2022 has a route, and that it takes just those rules once the device is gone and the
 * route with it.
 */
#include "platform/tun_leftovers.h"

#include <gmock/gmock.h>

#include "tests/support/own_machine.h"
#include "tests/support/shell_script.h"

namespace tolmo {
namespace {

using testing::HasSubstr;
using testing::Not;

// As the core makes them for the table 2022 when IPv6 is off.
constexpr char core_rules[] = R"(
    ip rule add priority 9000 to 198.18.0.0/30 lookup 2022
    ip rule add priority 9001 iif tolmo0 goto 9010
    ip rule add priority 9002 not iif lo lookup 2022
    ip rule add priority 9010 nop
    ip -6 rule add priority 9000 unreachable
)";

TEST(TunLeftovers, GoOnceTheDeviceIsGone) {
    NEEDS_OWN_MACHINE;
    sh("/", core_rules);
    // Other programs' rules, some between, above and below the core's.
    sh("/", R"(
        ip rule add priority 8999 fwmark 7 lookup 77
        ip rule add priority 9011 fwmark 7 goto 9020
        ip rule add priority 9020 nop
        ip link add tolmo0 type veth
        ip link set tolmo0 up
        ip route add default dev tolmo0 table 2022)");
    auto const list = "ip rule; ip -6 rule";
    auto const working = sh("/", list);
    ASSERT_TRUE(remove_tun_leftovers());
    EXPECT_EQ(sh("/", list), working);

    sh("/", "ip link del tolmo0");
    ASSERT_TRUE(remove_tun_leftovers());
    auto const left = sh("/", list);
    for (auto const* own : {"2022", "tolmo0", "9010:", "unreachable"}) EXPECT_THAT(left, Not(HasSubstr(own)));
    // 8999 is eleven below the 9010 that does nothing, one too many for its group. 9011 and 9020
    // have the shape of a group, too, but no rule among them leads to a table of its own.
    for (auto const* other : {"8999:", "9011:", "9020:"}) EXPECT_THAT(left, HasSubstr(other));
    sh("/", "for priority in 8999 9011 9020; do ip rule del priority $priority; done");
}

}  // namespace
}  // namespace tolmo
