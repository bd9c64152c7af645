/*
 * Takes one NetworkMoves through a sequence of address snapshots and checks the move that follow()
 * reports for each. The object remembers earlier snapshots, so the order of the steps is part of
 * the test. The same cable snapshot gives BackToNetwork after an unplugging, but ToOtherNetwork
 * after wifi has been in use. A step that is added or removed can change what the later ones have
 * to expect.
 */
#include "platform/network_moves.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

using enum NetworkMove;
using Addresses = std::set<std::string>;

TEST(NetworkMoves, NeedAnAddressThatIsGoneAndAnotherNetwork) {
    // The first two IPv6 addresses below agree in their leading 64 bits, 2001:db8:1:2, and the
    // third differs in the fourth group.
    Addresses const none, cable{"10.0.0.5"}, wifi{"192.168.1.7"}, vpn{"172.16.0.2"};
    // Of the same IPv6 network, and of another one.
    Addresses const monday{"2001:db8:1:2::a"}, tuesday{"2001:db8:1:2:ffff::b"}, elsewhere{"2001:db8:1:3::c"};
    // Takes the first set by value, so that the constants stay as they are and calls can be
    // nested.
    auto const with = [](Addresses one, Addresses const& other) {
        one.insert(other.begin(), other.end());
        return one;
    };
    // In `now`, the steps give all addresses, then the device in use, then that device's
    // addresses.
    struct Step {
        std::string_view name;
        OwnAddresses now;
        NetworkMove move;
    };
    NetworkMoves moves;
    for (auto const& [name, now, move] : std::initializer_list<Step>{
             {"start without a network", {none, "", none}, None},
             {"the first one", {cable, "eth0", cable}, BackToNetwork},
             {"unplugged", {none, "", none}, None},
             {"back again", {cable, "eth0", cable}, BackToNetwork},
             {"wifi beside", {with(cable, wifi), "eth0", cable}, None},
             {"wifi alone", {wifi, "wlan0", wifi}, ToOtherNetwork},
             {"cable again, and in use", {with(cable, wifi), "eth0", cable}, None},
             {"wifi off", {cable, "eth0", cable}, ToOtherNetwork},
             {"VPN", {with(cable, vpn), "tun0", vpn}, None},
             {"no VPN", {cable, "eth0", cable}, ToOtherNetwork},
             {"home by wifi after hours without a network", {none, "", none}, None},
             {"there", {wifi, "wlan0", wifi}, ToOtherNetwork},

             {"IPv6", {with(wifi, monday), "wlan0", with(wifi, monday)}, None},
             {"the next privacy address",
              {with(wifi, with(monday, tuesday)), "wlan0", with(wifi, with(monday, tuesday))},
              None},
             {"the first has expired", {with(wifi, tuesday), "wlan0", with(wifi, tuesday)}, ToOtherAddress},
             {"nothing new", {with(wifi, tuesday), "wlan0", with(wifi, tuesday)}, None},
             {"another one, and IPv4 elsewhere",
              {with(cable, monday), "wlan0", with(cable, monday)},
              ToOtherNetwork},
             {"by cable in the same IPv6 network",
              {with(cable, tuesday), "eth0", with(cable, tuesday)},
              ToOtherNetwork},
             {"in another one", {with(cable, elsewhere), "eth0", with(cable, elsewhere)}, ToOtherNetwork},
         })
        EXPECT_EQ(moves.follow(now), move) << name;
}

}  // namespace
}  // namespace tolmo
