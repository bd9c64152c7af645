#include "platform/network_moves.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(NetworkMoves, NeedAnAddressThatIsGoneAndAnotherNetwork) {
    std::set<std::string> const none, cable{"10.0.0.5"}, wifi{"192.168.1.7"}, vpn{"172.16.0.2"};
    auto const with = [](std::set<std::string> one, std::set<std::string> const& other) {
        one.insert(other.begin(), other.end());
        return one;
    };
    struct Step {
        std::string_view name;
        OwnAddresses now;
        bool has_moved;
    };
    NetworkMoves moves;
    for (auto const& [name, now, has_moved] : std::initializer_list<Step>{
             {"start", {cable, cable}, false},
             {"unplugged", {none, none}, false},
             {"back again", {cable, cable}, false},
             {"wifi beside", {with(cable, wifi), cable}, false},
             {"wifi alone", {wifi, wifi}, true},
             {"cable again, and in use", {with(cable, wifi), cable}, false},
             {"wifi off", {cable, cable}, true},
             {"VPN", {with(cable, vpn), vpn}, false},
             {"no VPN", {cable, cable}, true},
             {"home by wifi after hours without a network", {none, none}, false},
             {"there", {wifi, wifi}, true},
         })
        EXPECT_EQ(moves.has_moved(now), has_moved) << name;
}

}  // namespace
}  // namespace tolmo
