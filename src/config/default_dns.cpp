/*
 * Supplies the DNS settings for a new user and writes them to a file if there is none yet. The
 * defaults are built afresh as a mapping with two top-level keys, "dns" and "hosts". Creating the
 * file is the only effect on the disk, and a file that exists is neither read nor compared with
 * the defaults.
 */
#include "config/default_dns.h"

#include "brask-tolmo-logging/log.h"
#include "utils/dirs.h"
#include "utils/yaml_file.h"

namespace tolmo {

namespace {

// Names that must get their real address: those of the local network, time servers, and checks by which
// systems and programs find out whether they are online or in a local network.
List names_with_real_addresses() {
    // The list ends up under "fake-ip-filter". With the filter mode "blacklist", the names in it
    // are the exceptions that get no fake address.
    return List::of("*.lan", "*.local", "*.arpa", "time.*.com", "ntp.*.com", "+.market.xiaomi.com",
                    "localhost.ptlogin2.qq.com", "*.msftncsi.com", "www.msftconnecttest.com");
}

}  // namespace

Mapping default_dns_config() {
    return {
        {"dns",
         Mapping{
             {"enable", true},
             {"ipv6", true},
             {"listen", ":53"},
             {"enhanced-mode", "fake-ip"},
             {"fake-ip-range", "198.18.0.1/16"},
             {"fake-ip-range6", "fdfe:dcba:9876::1/64"},
             {"fake-ip-filter-mode", "blacklist"},
             {"prefer-h3", false},
             {"respect-rules", false},
             {"use-hosts", false},
             {"use-system-hosts", false},
             {"fake-ip-filter", names_with_real_addresses()},
             {"default-nameserver",
              List::of("system", "223.5.5.5", "1.1.1.1", "2400:3200::1", "2606:4700:4700::1111")},
             {"nameserver",
              List::of("1.1.1.1", "https://doh.pub/dns-query", "https://dns.alidns.com/dns-query")},
             {"fallback", List()},
             {"nameserver-policy", Mapping()},
             {"proxy-server-nameserver", List()},
             {"direct-nameserver", List()},
             {"direct-nameserver-follow-policy", false},
             {"fallback-filter",
              Mapping{{"geoip", true},
                      {"geoip-code", "CN"},
                      {"ipcidr", List::of("240.0.0.0/4", "0.0.0.0/32")},
                      {"domain", List::of("+.google.com", "+.facebook.com", "+.youtube.com")}}},
         }},
        {"hosts", Mapping()},
    };
}

Result<> init_dns_config() {
    auto file = TRY(dns_config_path());
    // Keeps what the user has edited: later starts end here without writing.
    if (!is_missing(file)) return {};
    log_info(LogCategory::Setup, "Creating default DNS config file");
    return create_yaml(file, default_dns_config(), "# Nimbro DNS Config");
}

}  // namespace tolmo
