// A large subscription as users really have them, for measurements: flags and Chinese names, nodes on
// one line each, one group with all nodes and the others with some.
#pragma once

#include <array>
#include <string>

#include <fmt/format.h>

namespace tolmo {

// Builds the text of a proxy configuration whose length follows from these numbers. Nothing in it
// is random: names, ports and ids are computed from running indexes, so equal sizes give equal
// texts. Groups and rules get their names from the same lambdas as the nodes and groups
// themselves, which keeps the references between the sections valid.
struct SubscriptionSize {
    int nodes = 10'000;
    int groups = 100;
    int members = 200;  // in every group but the first, which has all nodes
    int rules = 50'000;
};

// `groups` must be at least 1: the rules take a remainder by it, and the last one names the first
// group.
inline std::string make_subscription(SubscriptionSize const& size = {}) {
    constexpr std::array<std::string_view, 8> places = {"🇭🇰 香港", "🇯🇵 日本", "🇸🇬 新加坡", "🇺🇸 美国",
                                                        "🇹🇼 台湾", "🇰🇷 韩国", "🇩🇪 德国",   "🇬🇧 英国"};
    // Node 13 is "🇰🇷 韩国 00013": 13 % 8 picks the place, and the number keeps names unique.
    auto node = [&](int i) { return fmt::format("{} {:05}", places[i % places.size()], i); };
    auto group = [&](int i) { return i == 0 ? std::string("🚀 节点选择") : fmt::format("⚡ 分组 {:03}", i); };

    std::string text =
        "mixed-port: 7890\nallow-lan: false\nmode: rule\nlog-level: info\nexternal-controller: "
        "127.0.0.1:9090\n"
        "dns:\n  enable: true\n  ipv6: false\n  enhanced-mode: fake-ip\n  nameserver:\n    - 223.5.5.5\n"
        "    - https://dns.example.com/dns-query\n"
        "proxies:\n";
    auto out = std::back_inserter(text);
    // Ports stay within 65535 up to 55,536 nodes.
    for (int i = 0; i < size.nodes; ++i)
        if (i % 2)
            fmt::format_to(
                out,
                "  - {{name: {}, type: ss, server: s{}.example.com, port: {}, cipher: aes-128-gcm, "
                "password: 5c0f2a9e-{:04x}-4b7c-9d21-{:012x}, udp: true}}\n",
                node(i), i % 97, 10'000 + i, i, i * 7919L);
        else
            fmt::format_to(
                out,
                "  - {{name: {}, type: vmess, server: v{}.example.com, port: {}, uuid: "
                "5c0f2a9e-{:04x}-4b7c-9d21-{:012x}, alterId: 0, cipher: auto, udp: true, tls: true, "
                "network: ws, ws-opts: {{path: /ray, headers: {{Host: "
                "v{}.example.com}}}}}}\n",
                node(i), i % 97, 10'000 + i, i, i * 7919L, i % 97);
    text += "proxy-groups:\n";
    for (int i = 0; i < size.groups; ++i) {
        fmt::format_to(out, "  - name: {}\n    type: {}\n    proxies:\n", group(i),
                       i % 2 ? "url-test" : "select");
        // Each later group takes a run of neighbours that starts 131 nodes further and wraps
        // around: group 1 has nodes 131 to 330, group 99 starts at 12969 % 10000 = 2969.
        for (int k = 0; k < (i == 0 ? size.nodes : size.members); ++k)
            fmt::format_to(out, "      - {}\n", node((i * 131 + k) % size.nodes));
        if (i % 2) text += "    url: http://www.gstatic.com/generate_204\n    interval: 300\n";
    }
    text += "rules:\n";
    for (int i = 0; i < size.rules; ++i)
        if (i % 4)
            fmt::format_to(out, "  - DOMAIN-SUFFIX,site-{}.com,{}\n", i, group(i % size.groups));
        else
            fmt::format_to(out, "  - IP-CIDR,10.{}.{}.0/24,{},no-resolve\n", i / 256 % 256, i % 256,
                           group(0));
    // Rules are tried from the top, so the one that matches everything comes last.
    text += "  - MATCH,🚀 节点选择\n";
    return text;
}

}  // namespace tolmo
