/*
 * Builds links, routes and routing rules with shell commands, changes them step by step and
 * compares what tun_state says after each step. The changes stay in force for later steps, so the
 * order of the steps matters.
 */
#include "corelink/tun_state.h"

#include <gtest/gtest.h>

#include "data/yaml.h"
#include "tests/support/own_machine.h"
#include "tests/support/shell_script.h"

namespace tolmo::corelink {
namespace {

TEST(TunState, TellsWhereTheKernelLeadsTheTraffic) {
    NEEDS_OWN_MACHINE;
    using enum TunState;
    auto const shell = [](std::string const& commands) { sh("/", commands); };
    // Both ends of the pair are up. The main table leads to out0, but the rule with priority 9002
    // is tried before it and leads to tolmo1, the device under test.
    shell(R"(
        ip link add out0 type veth peer name tolmo1
        for device in out0 tolmo1; do ip link set $device up; done
        for family in -4 -6; do
            ip $family route add default dev out0
            ip $family route add default dev tolmo1 table 2022
            ip $family rule add priority 9002 lookup 2022
        done)");
    constexpr auto all = "";
    // The two halves cover all of IPv6, so no probe is left and a missing IPv6 route doesn't
    // count.
    constexpr auto without_v6 = "route-exclude-address: ['::/1', '8000::/1']";
    // Leaves out the first probe of each family, so that the second decides.
    constexpr auto without_reserved = "route-exclude-address: [192.0.2.0/24, '2001:db8::/32']";
    struct {
        std::string commands, settings;
        TunState expected;
    } const steps[] = {
        {"true", all, Working},
        {"ip -6 route delete default table 2022", all, Missing},
        {"true", without_v6, Working},
        {"true", without_reserved, Missing},
        {"ip -6 route add default dev tolmo1 table 2022", without_reserved, Working},
        {"ip route add 128.0.0.0/1 dev out0; ip rule add priority 9001 lookup main suppress_prefixlength 0",
         all, Bypassed},
        {"ip route delete 128.0.0.0/1; ip rule delete priority 9002", all, Missing},
        {"true", "include-uid: [7]", Working},
        {"ip link set tolmo1 down", "auto-route: false", Missing},
    };
    for (auto const& [commands, settings, expected] : steps) {
        shell(commands);
        auto const tun = read_yaml(
            "{enable: true, device: tolmo1, auto-route: true, inet4-address: [198.18.0.1/30], "
            "inet6-address: ['fdfe::1/126']}");
        auto reported = *tun->mapping();
        auto const more = read_yaml(settings);
        if (more && more->mapping())
            for (auto const& [key, value] : *more->mapping()) reported.set(key, value);
        EXPECT_EQ(tun_state(reported), expected) << commands << "; " << settings;
    }
    // Deleting out0 takes its peer and their routes along, but the rules stay and have to be
    // deleted by hand.
    shell(
        "ip link delete out0; ip -6 rule delete priority 9002; ip rule delete "
        "priority 9001");
}

}  // namespace
}  // namespace tolmo::corelink
