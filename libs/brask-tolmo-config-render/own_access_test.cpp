/*
 * Runs let_this_machine_in() on small YAML configurations and compares the whole result, so that
 * entries about other addresses must survive, in their order.
 */
#include "brask-tolmo-config-render/own_access.h"

#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

TEST(OwnAccess, ThisMachineIsAlwaysLetIn) {
    // Each case has a title, the configuration before and the one after. Parts of a split entry
    // come last: "::/127" holds "::1" and leaves "::/128", behind "odd", which is no address and
    // is kept. Of "::/126" and "::/127", only the wider is split.
    expect_yaml({{"nobody is kept out", "{authentication: [], a: 1}", "{authentication: [], a: 1}"},
                 {"a password", "{authentication: ['u:p'], skip-auth-prefixes: [10.0.0.0/8, '::1/128']}",
                  "{authentication: ['u:p'], skip-auth-prefixes: [10.0.0.0/8, '::1/128', 127.0.0.0/8]}"},
                 {"a list of clients", "{lan-allowed-ips: [192.168.1.2/32]}",
                  "{lan-allowed-ips: [192.168.1.2/32, 127.0.0.0/8, '::1/128']}"},
                 {"no clients", "{lan-allowed-ips: ~}", "{lan-allowed-ips: [127.0.0.0/8, '::1/128']}"},
                 {"refused clients", "{lan-disallowed-ips: [127.0.0.1/32, 192.168.1.0/24, '::/127', odd]}",
                  "{lan-disallowed-ips: [192.168.1.0/24, odd, '::/128']}"},
                 {"the same many times", "{lan-disallowed-ips: ['::/126', '::/127', '::/126', '::1/128']}",
                  "{lan-disallowed-ips: ['::2/127', '::/128']}"},
                 {"a network around this machine's", "{lan-disallowed-ips: [124.0.0.0/6, 0.0.0.0/32]}",
                  "{lan-disallowed-ips: [0.0.0.0/32, 124.0.0.0/7, 126.0.0.0/8]}"}},
                let_this_machine_in);
}

}  // namespace
}  // namespace tolmo
