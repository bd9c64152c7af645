// What the real core said to these configurations, word for word. Nothing means that it takes one.
#include "standins/core/config_check.h"

#include <gtest/gtest.h>

#include "data/yaml.h"

namespace tolmo::standin {
namespace {

// Puts a text through the YAML reader and check_config, and gives the full text of the refusal.
// The text has to be readable YAML, since the reader's result is taken without asking whether it
// succeeded.
std::string verdict(std::string_view text) {
    // The folder is part of the expected words: the refusals of /etc and /etc/x below name
    // /home/core as the allowed path, so a change here must be made there as well.
    auto const checked = check_config(read_core_yaml(text).take(), "/home/core");
    // An empty string stands for a configuration that is taken, so one comparison serves both
    // outcomes.
    return checked ? "" : checked.failure().full();
}

// The rows pin down leniency as much as refusals: a mixed-port of 70000, allow-lan as 'on' and a
// null entry among the rules pass. Indices in the messages count from 0, so with 'MATCH,DIRECT'
// before 'FINAL,DIRECT' the fault is in rules[1].
TEST(ConfigCheck, SaysWhatTheRealCoreSays) {
    struct Case {
        // The rows fill these two by position, and both have the same type, so swapping them would
        // still compile.
        std::string_view config, refusal;
    };
    // The loop deduces the element type from the first row, which is why that one alone spells out
    // Case and the other braces convert to it. The list lives until the loop ends.
    for (auto const& [config, refusal] : {
             // Words are compared whole, so "rules" isn't taken for "rule". Two rows on, a plain
             // split at commas would cut a{1,2} apart and find "2}" in the third place, where the
             // target belongs; the row expects that rule to be taken.
             Case{"mode: rules", "invalid mode"},
             {"rules: ['MATCH,nope']", "rules[0] [MATCH,nope] error: proxy [nope] not found"},
             {"rules: ['match,DIRECT', 'DOMAIN-REGEX,a{1,2},GLOBAL']", ""},
             {"rules: ['MATCH,DIRECT', 'FINAL,DIRECT']", "rules[1] [FINAL,DIRECT] error: format invalid"},
             {"rules: ['USER-AGENT,x,DIRECT']",
              "rules[0] [USER-AGENT,x,DIRECT] error: unsupported rule type: USER-AGENT"},
             {"rules: ['RULE-SET,nope,DIRECT']",
              "rules[0] [RULE-SET,nope,DIRECT] error: rule set [nope] not found"},
             {"rules: ['IP-CIDR,10.0.0.1,DIRECT']",
              "rules[0] [IP-CIDR,10.0.0.1,DIRECT] error: payloadRule error"},
             {"rules: ['DST-PORT,http,DIRECT']",
              "rules[0] [DST-PORT,http,DIRECT] error: payloadRule error, invalid range: http"},
             {"rules: ['SUB-RULE,(DOMAIN,a),s']",
              "rules[0] [SUB-RULE,(DOMAIN,a),s] error: sub-rule [s] not found"},
             {"rules: [~, 'AND,((DOMAIN,a),(OR,((NETWORK,udp),(DOMAIN-REGEX,(b|c))))),DIRECT']", ""},
             {"rules: ['OR,((DOMAIN,a),(NOPE,b)),DIRECT']",
              "rules[0] [OR,((DOMAIN,a),(NOPE,b)),DIRECT] error: unsupported rule type: NOPE"},
             {"rules: ['NOT,((DOMAIN,a),(DOMAIN,b)),DIRECT']",
              "rules[0] [NOT,((DOMAIN,a),(DOMAIN,b)),DIRECT] error: not rule must contain one rule"},
             {"rules: ['AND,((DOMAIN,a),(DOMAIN,b),DIRECT']",
              "rules[0] [AND,((DOMAIN,a),(DOMAIN,b),DIRECT] error: format error is missing )"},
             {"rule-providers: {R: {type: http, behavior: x}}", "unsupported behavior type: x"},
             {"{mixed-port: 70000, port: 1.5, allow-lan: 'on', secret: 123, tun: {mtu: ~}, none: [1]}", ""},
             {"log-level: warn", "invalid log-level"},
             {"tun: {stack: lwip}", "invalid tun stack"},
             {"lan-allowed-ips: [10.0.0.1]", "netip.ParsePrefix(\"10.0.0.1\"): no '/'"},
             {"hosts: {a.example: [10.0.0.1, b.example]}", "[10.0.0.1 b.example] is not a valid value"},
             {"dns: {enable: true, nameserver: []}",
              "if DNS configuration is turned on, NameServer cannot be empty"},
             {"dns: {nameserver: ['h3://a']}", "DNS NameServer[0] unsupport scheme: h3"},
             {"dns: {nameserver: ['8.8.8.8:x']}",
              "DNS NameServer[0] format error: parse \"udp://8.8.8.8:x\": invalid port \":x\" after host"},
             {"dns: {nameserver: [a b]}",
              "DNS NameServer[0] format error: parse \"udp://a b\": invalid character \" \" in host name"},
             {"dns: {fallback: [8.8.8.8], fallback-filter: {geoip: false, domain: [+.a, a..b]}}",
              "DNS FallbackDomain[1] format error: invalid domain"},
             {"dns: {proxy-server-nameserver-policy: {a.example: 8.8.8.8}}",
              "disallow empty `proxy-server-nameserver` when `proxy-server-nameserver-policy` is set"},
             {"dns: {enhanced-mode: fake-ip, fake-ip-filter-mode: rule, fake-ip-filter: ['DOMAIN,a,DIRECT']}",
              "dns.fake-ip-filter[0] [DOMAIN,a,DIRECT] error: invalid action 'direct', must be 'fake-ip' or "
              "'real-ip'"},
             {"dns: {nameserver: [system, '::1', 'tls://a:853', 'https://[::1]:5/b#N', 'dhcp://en0'], "
              "enhanced-mode: fake-ip, fake-ip-filter: ['*', +.lan, 'a.*.b'], nameserver-policy: {'a,+.b': "
              "1.1.1.1}}",
              ""},
             {"dns: {default-nameserver: ['https://dns.google/dns-query']}",
              "default nameserver should be pure IP"},
             {"dns: {enhanced-mode: fake-ip, fake-ip-filter: [a..b]}", "invalid domain"},
             {"dns: {nameserver-policy: {'rule-set:x': 1.1.1.1}}", "not found rule-set: x"},
             {"sniffer: {skip-dst-address: [10.0.0.1]}",
              "error in skip-dst-address, error:netip.ParsePrefix(\"10.0.0.1\"): no '/'"},
             {"dns: {fake-ip-range: 'fc00::/18'}", "dns.fake-ip-range must be a IPv4 prefix"},
             {"listeners: [{name: L, type: tunnel}]", "proxy 0: '' has unset fields: network, target"},
             {"external-ui: /etc",
              "path is not subpath of home directory or SAFE_PATHS: /etc \n allowed paths: [/home/core]"},
         })
        EXPECT_EQ(verdict(config), refusal) << config;
}

// The rows hold the keys of one node. They show that the case of a key doesn't matter (SERVER,
// Port), that skip_cert_verify is read as skip-cert-verify, and that '0x1bb' will do as a port and
// 5 as a password. Unset fields are named in alphabetical order, and the trojan row expects its
// three faults in one message, joined by commas without a space.
TEST(ConfigCheck, KnowsWhatEachNodeNeeds) {
    struct Case {
        std::string_view node, refusal;
    };
    // The order of checks shows in the rows, too: a node of type ss with nothing else is refused
    // for its unset fields, and the cipher is judged once those are there.
    for (auto const& [node, refusal] : {
             Case{"type: direct", ""},
             {"type: socks5, server: a, port: '0x1bb'", ""},
             {"type: http, SERVER: a, Port: 70000", ""},
             {"type: ss, server: a, port: 1, cipher: aes-128-gcm, password: 5", ""},
             {"server: a", "missing type"},
             {"type: nope", "unsupport proxy type: nope"},
             {"type: ss", "'' has unset fields: cipher, password, port, server"},
             {"type: ss, server: a, port: 1, cipher: rc4, password: p",
              "ss a:1 cipher: rc4 initialize error: unknown method: rc4"},
             {"type: ss, server: a, port: 1, cipher: aes-128-gcm, password: ''",
              "ss a:1 cipher: aes-128-gcm initialize error: missing password"},
             {"type: ss, server: a, port: 1, cipher: 2022-blake3-aes-256-gcm, password: "
              "AAAAAAAAAAAAAAAAAAAAAA==",
              "ss a:1 cipher: 2022-blake3-aes-256-gcm initialize error: bad key length, required 32, got 16"},
             {"type: ss, server: a, port: 1, cipher: none, password: p, plugin: v2ray-plugin",
              "ss a:1 initialize v2ray-plugin error: '' has unset fields: mode"},
             {"type: trojan, server: a, port: x, password: [p], skip_cert_verify: 'no'",
              "cannot parse 'port' as int: strconv.ParseInt: parsing \"x\": invalid syntax,"
              "'password' expected type 'string', got unconvertible type '[]interface {}',"
              "'skip-cert-verify' expected type 'bool', got unconvertible type 'string'"},
             {"type: vmess, server: a, port: 1, uuid: u, alterId: 0, cipher: AUTO, ws-opts: {headers: {a: "
              "{}}}",
              "'ws-opts.headers[a]' expected type 'string', got unconvertible type 'map[string]interface "
              "{}'"},
             {"type: vless, server: a, port: 1, uuid: u, flow: xtls-rprx-direct",
              "unsupported xtls flow type: xtls-rprx-direct"},
             {"type: http, server: a, port: 1, smux: {enabled: true, protocol: x}", "unknown protocol: x"},
         }) {
        // The node is the first in its list, so its refusals start with "proxy 0: " and the rows
        // leave that out. A row without a refusal must stay empty, or the prefix alone would be
        // expected of a node that is taken.
        auto const expected = refusal.empty() ? "" : fmt::format("proxy 0: {}", refusal);
        // Doubled braces come out single: "type: direct" becomes "proxies: [{name: N, type:
        // direct}]". Braces within a row stay as they are, because it is an argument and not part
        // of the format.
        EXPECT_EQ(verdict(fmt::format("proxies: [{{name: N, {}}}]", node)), expected) << node;
    }
}

// The groups come after a node N of type direct, so N is a name they can hold and also one they
// can clash with. The refusals are compared whole, because their beginnings differ: "proxy group
// 0", "ProxyGroup G" and "proxy group[0]" belong to different faults.
TEST(ConfigCheck, KnowsWhatGroupsMayHold) {
    struct Case {
        std::string_view groups, refusal;
    };
    for (auto const& [groups, refusal] : {
             // G holds H, which is declared after it, so the order of groups must not matter. H
             // names no nodes at all and passes through include-all, where a later row without
             // `use` or `proxies` is refused.
             Case{"{name: G, type: select, proxies: [H]}, {name: H, type: url-test, include-all: true}", ""},
             {"{name: GLOBAL, type: select, proxies: [N]}", ""},
             {"{type: select, proxies: [N]}", "proxy group 0: missing name"},
             {"{name: G, proxies: [N]}", "ProxyGroup G: '' has unset fields: type"},
             {"{name: G, type: select}", "proxy group[0]: G: `use` or `proxies` missing"},
             {"{name: G, type: select, proxies: [GLOBAL]}", "proxy group[0]: G: 'GLOBAL' not found"},
             {"{name: G, type: select, use: [x]}", "proxy group[0]: G: 'x' not found"},
             {"{name: G, type: relays, proxies: [N]}", "proxy group[0]: unsupported type: relays"},
             {"{name: N, type: select, proxies: [DIRECT]}", "proxy group N: the duplicate name"},
             {"{name: G, type: select, proxies: [G]}",
              "loop is detected in ProxyGroup, please check following ProxyGroups: [G]"},
         })
        EXPECT_EQ(verdict(fmt::format("proxies: [{{name: N, type: direct}}]\nproxy-groups: [{}]", groups)),
                  refusal)
            << groups;
}

// The rows hold the keys of one provider, P. A path within the folder is taken and /etc/x is not,
// and the nodes of an inline payload are checked like other nodes, but reported with "proxy 0
// error: " instead of "proxy 0: ".
TEST(ConfigCheck, KnowsWhatProvidersNeed) {
    struct Case {
        std::string_view provider, refusal;
    };
    for (auto const& [provider, refusal] : {
             // A health-check may be left out, as the row with an inline payload gets as far as
             // its nodes without one; where it is given, it needs its enable.
             Case{"type: http, url: u, path: ./p.yaml, health-check: {enable: true}", ""},
             {"url: u", "'' has unset fields: type"},
             {"type: ftp", "unsupport vehicle type: ftp"},
             {"type: http, health-check: {url: u}", "'health-check' has unset fields: enable"},
             {"type: inline, payload: [{name: a, type: ssh}]",
              "proxy 0 error: '' has unset fields: port, server, username"},
             {"type: file, path: /etc/x",
              "path is not subpath of home directory or SAFE_PATHS: /etc/x \n allowed paths: [/home/core]"},
         }) {
        // As with the nodes, the common beginning is added here, and a row that expects no refusal
        // stays empty.
        auto const expected = refusal.empty() ? "" : fmt::format("parse proxy provider P error: {}", refusal);
        // The braces nest twice here: "type: ftp" becomes "proxy-providers: {P: {type: ftp}}".
        EXPECT_EQ(verdict(fmt::format("proxy-providers: {{P: {{{}}}}}", provider)), expected) << provider;
    }
}

}  // namespace
}  // namespace tolmo::standin
