/*
 * Runs TunRoutes against the kernel's own routing: a child process holds a TUN device in the
 * core's place, and shell scripts lay out a network and the core's rules. Each test starts
 * TunRoutes before tun_mode, so its thread has to find those rules by itself, and then asks which
 * way a packet would take. What the thread brings about is awaited with eventually().
 */
#include "platform/tun_routes.h"

#include <csignal>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/tun_leftovers.h"
#include "tests/support/eventually.h"
#include "tests/support/own_machine.h"
#include "tests/support/shell_script.h"

namespace tolmo {
namespace {

// A machine with a network, whose router hands out routes to the addresses that the core makes up.
constexpr char network[] = R"(
    ip link add out0 type veth
    ip link set out0 up arp off
    ip addr add 10.9.0.1/24 dev out0
    ip addr add fd09::1/64 dev out0 nodad
    ip route add default via 10.9.0.2
    ip route add 198.18.0.0/15 via 10.9.0.2
    ip route add 28.0.0.0/8 via 10.9.0.2
    ip -6 route add default via fd09::2
    ip -6 route add 2001:2::/64 via fd09::2
)";

// As the core sets them up.
constexpr char tun_mode[] = R"(
    ip link set tolmo0 up
    ip addr add 198.18.0.1/30 dev tolmo0
    ip addr add fdfe::1/126 dev tolmo0 nodad
    ip route add default dev tolmo0 table 2022
    ip -6 route add default dev tolmo0 table 2022
    ip rule add priority 9000 to 198.18.0.0/30 lookup 2022
    ip rule add priority 9001 not dport 53 lookup main suppress_prefixlength 0
    ip rule add priority 9001 iif tolmo0 goto 9010
    ip rule add priority 9002 not iif lo lookup 2022
    ip rule add priority 9002 iif lo from 0.0.0.0/32 lookup 2022
    ip rule add priority 9010 nop
    ip -6 rule add priority 9000 not dport 53 lookup main suppress_prefixlength 0
    ip -6 rule add priority 9000 iif tolmo0 goto 9010
    ip -6 rule add priority 9000 iif lo from ::/1 goto 9010
    ip -6 rule add priority 9000 iif lo from 8000::/1 goto 9010
    ip -6 rule add priority 9002 lookup 2022
    ip -6 rule add priority 9010 nop
)";

std::string way_to(std::string const& place) {
    auto const route = sh("/", "ip route get " + place);
    return route.contains("dev tolmo0") ? "tunnel" : "direct";
}

// Still waits for an answer, as long as nobody ends it.
class Connection {
public:
    // SO_REUSEPORT has to come before bind(), which could otherwise not take a port that a server
    // listens on. With 0, the kernel chooses one.
    explicit Connection(std::string const& address, std::uint16_t own_port = 0) {
        int const yes = 1;
        setsockopt(socket_.get(), SOL_SOCKET, SO_REUSEPORT, &yes, sizeof yes);
        sockaddr_in own{.sin_family = AF_INET, .sin_port = htons(own_port)};
        bind(socket_.get(), reinterpret_cast<sockaddr*>(&own), sizeof own);
        sockaddr_in other{.sin_family = AF_INET, .sin_port = htons(443)};
        std::memcpy(&other.sin_addr, &IpAddress::parse(address)->bytes, sizeof other.sin_addr);
        connect(socket_.get(), reinterpret_cast<sockaddr*>(&other), sizeof other);
    }
    bool is_ended() {
        if (int error = 0; error_ == 0) {
            socklen_t size = sizeof error;
            getsockopt(socket_.get(), SOL_SOCKET, SO_ERROR, &error, &size);
            error_ = error;
        }
        // What the kernel reports for a connection that was aborted on request. A timeout or a
        // refusal gives another error and doesn't count.
        return error_ == ECONNABORTED;
    }

private:
    int error_ = 0;  // the kernel tells it once
    Descriptor const socket_{socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)};
};

class TunRoutesTest : public testing::Test {
protected:
    void SetUp() override {
        NEEDS_OWN_MACHINE;
        Descriptor const tun(open("/dev/net/tun", O_RDWR));
        if (!tun) GTEST_SKIP() << "no TUN here";
        ifreq request{.ifr_ifrn = {"tolmo0"}, .ifr_ifru = {.ifru_flags = IFF_TUN | IFF_NO_PI}};
        ASSERT_EQ(ioctl(tun.get(), TUNSETIFF, &request), 0);
        // SetUp() closes its own descriptor at its end, so the device lives as long as the child's
        // copy, and killing the child takes device and routes away.
        core = fork();  // which keeps the device
        while (core == 0) pause();
        sh("/", network);
    }
    void TearDown() override {
        if (IsSkipped()) return;
        end_core();
        EXPECT_TRUE(remove_tun_leftovers());
        sh("/", "ip link delete out0 || true");
    }

    void end_core() {
        if (core == 0) return;
        kill(core, SIGKILL);
        // Once this returns, the child's descriptor is closed and the device gone. `core` becomes
        // 0 so that a second call, from TearDown(), does nothing: kill() takes 0 for the caller's
        // own process group.
        waitpid(std::exchange(core, 0), nullptr, 0);
    }

    pid_t core = 0;
    std::atomic<char const*> range = "198.18.0.1/16";
    std::function<std::vector<IpPrefix>()> const fake_addresses = [this] {
        return std::vector{*IpPrefix::parse(range.load()), *IpPrefix::parse("2001:2::/64")};
    };
    std::function<void(std::string const&)> const fail = [](std::string const& text) {
        ADD_FAILURE() << text;
    };
};

TEST_F(TunRoutesTest, LeadIntoTheDeviceWhatTheCoreLeavesOutside) {
    std::pair<char const*, char const*> const ways[] = {
        {"198.18.7.7", "tunnel"},
        {"2001:2::7", "tunnel"},
        {"203.0.113.5 from 10.9.0.1 ipproto 17 sport 40000", "tunnel"},
        {"2001:db8::5 from fd09::1 ipproto 17 sport 40000", "tunnel"},
        {"10.9.0.7 from 10.9.0.1 ipproto 17 sport 40000", "direct"},
        {"fd09::7 from fd09::1 ipproto 17 sport 40000", "direct"},
        {"203.0.113.5 from 10.9.0.1 ipproto 17 sport 40000 mark 7", "direct"},
        {"203.0.113.5 from 10.9.0.1 ipproto 17 sport 40000 oif out0", "direct"},
        {"203.0.113.5 from 10.9.0.1 ipproto 6 sport 40000", "direct"},
        // As a firewall asks for the way back of what the core, and of what a program, has got.
        {"203.0.113.5 from 10.9.0.1 ipproto 17", "direct"},
        {"2001:db8::5 from fd09::1 ipproto 17", "direct"},
        {"10.9.0.7 from 198.18.0.1 ipproto 17", "tunnel"},
        {"2001:db8::5 from fdfe::1 ipproto 6", "tunnel"},
        {"239.255.255.250", "direct"},
        {"255.255.255.255", "direct"},
    };
    auto const before = sh("/", "ip rule; ip -6 rule");
    {
        TunRoutes const routes(core, fake_addresses, fail);
        sh("/", tun_mode);
        // tun_mode sets the IPv6 rules last, so once UDP over IPv6 takes the tunnel, those for
        // IPv4 had been complete, too.
        EXPECT_TRUE(eventually([&] { return way_to(ways[3].first) == "tunnel"; }));
        for (auto const& [place, way] : ways) EXPECT_EQ(way_to(place), way) << place;
        range = "28.0.0.1/8";
        sh("/", "ip rule flush protocol 117");
        EXPECT_TRUE(eventually([&] { return way_to("28.0.0.7") == "tunnel"; }));
        EXPECT_EQ(way_to(ways[0].first), "tunnel")
            << "the core still gives it out, and others have removed the rule";
        // Before `routes` ends: its last step is remove_tun_leftovers(), which leaves the core's
        // rules while the table 2022 has a route.
        end_core();
    }
    EXPECT_EQ(sh("/", "ip rule; ip -6 rule"), before);
}

TEST_F(TunRoutesTest, LeaveTheLocalNetworkWhereAProfileMakesUpItsAddresses) {
    auto const made_up = [] {
        std::vector<IpPrefix> ranges;
        for (auto const* text : {"10.0.0.1/8", "10.9.0.5/24", "8.0.0.0/5", "::/0", "198.18.0.1/16"})
            ranges.push_back(*IpPrefix::parse(text));
        return ranges;
    };
    TunRoutes const routes(core, made_up, fail);
    sh("/", tun_mode);
    EXPECT_TRUE(eventually([&] { return way_to("198.18.7.7") == "tunnel"; }));
    for (auto const* neighbour : {"10.9.0.7", "fd09::7"}) EXPECT_EQ(way_to(neighbour), "direct") << neighbour;
}

TEST_F(TunRoutesTest, TheLocalNetworkNeedsNoRuleOfTheCores) {
    TunRoutes const routes(core, fake_addresses, fail);
    sh("/", tun_mode);
    EXPECT_TRUE(eventually([&] { return way_to("198.18.7.7") == "tunnel"; }));
    // Another VPN ends. For IPv6, the core sets only the last rule if that is off.
    for (auto const* version : {"-4", "-6"})
        sh("/", fmt::format("ip {} rule delete table main suppress_prefixlength 0", version));
    sh("/", "ip -6 rule add priority 9000 unreachable");
    for (auto const* neighbour : {"10.9.0.7", "fd09::7"}) EXPECT_EQ(way_to(neighbour), "direct") << neighbour;
    EXPECT_EQ(way_to("203.0.113.5"), "tunnel");
    EXPECT_EQ(way_to("203.0.113.5 from 10.9.0.1 ipproto 17 sport 40000"), "tunnel");
}

TEST_F(TunRoutesTest, NamesGoWhereAnotherVpnLeadsTheTraffic) {
    TunRoutes const routes(core, fake_addresses, fail);
    sh("/", tun_mode);
    auto const names = "203.0.113.5 ipproto 17 dport 53";
    EXPECT_EQ(way_to(names), "tunnel");
    // Two halves cover all IPv4 addresses, and their length of 1 gets past the core's rule, which
    // suppresses just the default route. look() then adds the rule at 8998 that leads names to the
    // main table.
    sh("/", "ip route add 0.0.0.0/1 via 10.9.0.2; ip route add 128.0.0.0/1 via 10.9.0.2");
    EXPECT_TRUE(eventually([&] { return way_to(names) == "direct"; }));
    sh("/", "ip route delete 0.0.0.0/1; ip route delete 128.0.0.0/1");
    EXPECT_TRUE(eventually([&] { return way_to(names) == "tunnel"; }));
}

TEST_F(TunRoutesTest, ANewDeviceEndsTheConnectionsThatLeadPastIt) {
    Descriptor const server(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    int const yes = 1;
    setsockopt(server.get(), SOL_SOCKET, SO_REUSEPORT, &yes, sizeof yes);
    sockaddr_in own{.sin_family = AF_INET, .sin_port = htons(40000)};
    ASSERT_EQ(bind(server.get(), reinterpret_cast<sockaddr*>(&own), sizeof own), 0);
    ASSERT_EQ(listen(server.get(), 1), 0);

    // All three begin before the device has the traffic. from_outside has the server's port as its
    // own, like a client's connection to a server here, which has to survive.
    Connection outside("203.0.113.5"), within("10.9.0.7"), from_outside("203.0.113.5", 40000);
    TunRoutes const routes(core, fake_addresses, fail);
    sh("/", tun_mode);
    EXPECT_TRUE(eventually([&] { return outside.is_ended(); }));
    Connection tunnelled("203.0.113.6");
    auto const vpn = [](std::string const& change) {
        for (auto const* half : {"0.0.0.0/1", "128.0.0.0/1"})
            sh("/", fmt::format("ip route {} {} via 10.9.0.2", change, half));
    };
    vpn("add");
    Connection meanwhile("203.0.113.7");
    // Also gives the thread time to drop the device from devices_. If the routes went before a
    // look had seen them, the number there would stay the same and `meanwhile` would never be
    // ended.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_FALSE(meanwhile.is_ended());
    vpn("delete");
    EXPECT_TRUE(eventually([&] { return meanwhile.is_ended(); }));
    for (auto* other : {&within, &from_outside, &tunnelled}) EXPECT_FALSE(other->is_ended());
}

}  // namespace
}  // namespace tolmo
