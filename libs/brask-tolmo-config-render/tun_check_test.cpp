/*
 * Gives whole configurations to find_tun_faults() and compares the keys of the faults it returns
 * with the expected ones. Values just inside a limit stand near values just outside it, so a
 * shifted bound makes a case fail.
 */
#include "brask-tolmo-config-render/tun_check.h"

#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

// Each of these was tried with the core: with a fault it runs on without its TUN device, or the machine without its network.
TEST(TunCheck, FindsWhatTheCoreWouldNotTell) {
    struct {
        std::string_view config;
        // Empty where no fault may be found.
        std::string_view faults;
    } const cases[] = {
        {"{}", ""},
        {"{tun: {device: '', mtu: ~, dns-hijack: [], auto-detect-interface: true}}", ""},
        {"{tun: {device: abcdefghijklmno, mtu: 1280}}", ""},
        {"{tun: {device: abcdefghijklmnop}}", "device"},
        {"{tun: {device: a b}}", "device"},
        {"{tun: {device: 'tun%d'}}", "device"},
        {"{tun: {device: lo}}", "device"},
        {"{tun: {dns-hijack: ['any:53', 'tcp://any:53', '[::]:53', '8.8.8.8:53']}}", ""},
        {"{tun: {dns-hijack: ['any:53', 8.8.8.8]}}", "dns-hijack"},
        {"{tun: {dns-hijack: ['a.example:53']}}", "dns-hijack"},
        {"{tun: {dns-hijack: [53]}}", "dns-hijack"},
        {"{tun: {mtu: 1279}}", "mtu"},
        {"{ipv6: false, tun: {mtu: 1279}}", ""},
        {"{ipv6: false, tun: {mtu: 67}}", "mtu"},
        {"{tun: {mtu: 65536}}", "mtu"},
        {"{tun: {iproute2-rule-index: 32755, iproute2-table-index: 100}}", ""},
        {"{tun: {iproute2-rule-index: 32756, iproute2-table-index: 254}}",
         "iproute2-rule-indexiproute2-table-index"},
        {"{tun: {iproute2-rule-index: -1}}", "iproute2-rule-index"},
        {"{tun: {auto-redirect-iproute2-fallback-rule-index: 32768}}", ""},
        {"{tun: {auto-redirect-iproute2-fallback-rule-index: 32766}}",
         "auto-redirect-iproute2-fallback-rule-index"},
        {"{tun: {auto-detect-interface: false}}", "auto-detect-interface"},
        {"{tun: {auto-detect-interface: false}, interface-name: ''}", "auto-detect-interface"},
        {"{tun: {auto-detect-interface: false}, interface-name: vpn0}", ""},
        {"{tun: {auto-detect-interface: false, auto-route: false}}", ""},
    };
    // A name of 15 letters passes and one of 16 doesn't. An MTU of 1279 passes only with ipv6 off,
    // where the bound is 68. A disabled auto-detect-interface is a fault only while auto-route
    // isn't off and no interface-name is given.
    for (auto const& [config, expected] : cases) {
        std::string found;
        // The keys are joined without a separator in the order of the checks, so two faults read
        // as one word, with the rule index before the table index.
        for (auto const& fault : find_tun_faults(from_yaml(config))) found += fault.key;
        EXPECT_EQ(found, expected) << config;
    }
}

}  // namespace
}  // namespace tolmo
