#include "standins/core/names_check.h"

#include <algorithm>
#include <string>
#include <vector>

#include "base/ascii_lower.h"
#include "base/number.h"
#include "standins/core/addresses.h"
#include "standins/core/config.h"
#include "standins/core/values.h"

namespace tolmo::standin {

namespace {
constexpr std::string_view server_schemes[] = {"udp",    "tcp",  "tls",   "http", "https",    "quic",
                                               "system", "dhcp", "rcode", "ts",   "tailscale"};

// Also "+.a.example", ".a.example" and "*.example".
bool is_domain(std::string_view text) {
    if (text.empty() || text.starts_with(' ') || text.ends_with(' ')) return false;
    return !text.ends_with('.') && !text.substr(1).contains("..") && !text.starts_with("..");
}

// "rule-set:a,b" names sets that must be there, and not hold what is `unfit` here.
Result<> check_sets(std::string_view names, Value const& sets, std::string_view unfit,
                    std::string_view wanted) {
    for (auto const name : split(names, ',')) {
        if (sets[name].is_null()) return fail("not found rule-set: {}", name);
        if (text_in(sets[name], "behavior") == unfit)
            return fail("rule provider type error, except {},actual {}", wanted,
                        unfit == "ipcidr" ? "IPCIDR" : "Domain");
    }
    return {};
}

Result<> check_domain(std::string const& text, Value const& sets) {
    auto const lower = ascii_lower(text);
    if (lower.starts_with("geosite:")) return {};
    if (lower.starts_with("rule-set:")) return check_sets(text.substr(9), sets, "ipcidr", "domain");
    return is_domain(text) ? Result<>() : fail("invalid domain");
}

Result<> check_network(std::string const& text, Value const& sets) {
    auto const lower = ascii_lower(text);
    if (lower.starts_with("geoip:")) return {};
    if (lower.starts_with("rule-set:")) return check_sets(text.substr(9), sets, "domain", "ipcidr");
    return check_prefix(text);
}

struct Server {
    std::string scheme, host, port;
};
Server read_server(std::string text) {
    if (is_address(text)) return {"udp", text, ""};
    if (text == "system") return {"system", "", ""};
    if (!text.contains("://")) text = "udp://" + text;
    auto const begin = text.find("://");
    auto const place = text.substr(begin + 3, text.find_first_of("/#?", begin + 3) - begin - 3);
    auto const colon = place.ends_with(']') ? place.npos : place.rfind(':');
    auto host = place.substr(0, colon);
    if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
    return {text.substr(0, begin), host, colon == place.npos ? "" : place.substr(colon + 1)};
}

Result<> check_servers(Value const& servers) {
    int position = 0;
    for (auto const& given : servers.list() ? *servers.list() : List::of(servers)) {
        auto const [scheme, host, port] = read_server(text_of(given));
        if (std::ranges::find(server_schemes, scheme) == std::end(server_schemes))
            return fail("DNS NameServer[{}] unsupport scheme: {}", position, scheme);
        if (scheme != "dhcp" && !port.empty() && !parse_decimal<std::uint64_t>(port))
            return fail(
                "DNS NameServer[{}] format error: parse \"{}://{}:{}\": invalid port \":{}\" after host",
                position, scheme, host, port, port);
        ++position;
    }
    return {};
}

Result<> check_policy(Value const& policy, Value const& sets) {
    if (!policy.mapping()) return {};
    for (auto const& [_, servers] : *policy.mapping()) {
        if (!servers.text() && !servers.list()) return fail("value format error, must be string or array");
        TRY(check_servers(servers));
    }
    for (auto const& [names, _] : *policy.mapping()) {
        auto const text = text_of(names);
        if (text.contains(':')) {
            TRY(check_domain(text, sets));
            continue;
        }
        for (auto const domain : split(text, ','))
            if (!is_domain(domain)) return fail("DNS ResoverRule invalid domain: {}", domain);
    }
    return {};
}

Result<> check_fake_addresses(Value const& dns, Value const& sets) {
    auto const range = text_in(dns, "fake-ip-range");
    if (!range.empty()) {
        TRY(check_prefix(range));
        if (range.contains(':')) return fail("dns.fake-ip-range must be a IPv4 prefix");
    }
    if (ascii_lower(text_in(dns, "enhanced-mode")) != "fake-ip") return {};
    if (dns["fake-ip-range"].text() && range.empty() && text_in(dns, "fake-ip-range6").empty())
        return fail("disallow `fake-ip-range` and `fake-ip-range6` both empty with fake-ip mode");
    if (range.ends_with("/31") || range.ends_with("/32")) return fail("ipnet don't have valid ip");
    if (ascii_lower(text_in(dns, "fake-ip-filter-mode")) == "rule")
        return {};  // of which nothing is checked here
    for (auto const& name : list_in(dns, "fake-ip-filter")) TRY(check_domain(text_of(name), sets));
    return {};
}
}  // namespace

Result<> check_hosts(Value const& config) {
    for (auto const& [_, given] : mapping_in(config, "hosts")) {
        if (given.is_null()) return Panic{"runtime error: invalid memory address or nil pointer dereference"};
        if (!given.text() && !given.list()) return fail("value format error, must be string or array");
        std::vector<std::string> texts;
        for (auto const& host : given.list() ? *given.list() : List::of(given))
            texts.push_back(text_of(host));
        bool const usable = texts.size() == 1
                                ? texts[0] == "lan" || is_address(texts[0]) || texts[0].contains('.')
                                : !texts.empty() && std::ranges::all_of(texts, is_address);
        if (!usable)
            return fail("{} is not a valid value",
                        given.list() ? fmt::format("[{}]", fmt::join(texts, " ")) : text_of(given));
    }
    return {};
}

Result<> check_dns(Value const& config) {
    auto const& dns = config["dns"];
    auto const& sets = config["rule-providers"];
    auto const is_emptied = [&](std::string_view key) { return dns[key].list() && dns[key].list()->empty(); };
    if (dns["enable"].boolean(false) && is_emptied("nameserver"))
        return fail("if DNS configuration is turned on, NameServer cannot be empty");
    if (dns["respect-rules"].boolean(false) && list_in(dns, "proxy-server-nameserver").empty())
        return fail("if “respect-rules” is turned on, “proxy-server-nameserver” cannot be empty");
    for (auto const key : {"nameserver", "fallback"}) TRY(check_servers(list_in(dns, key)));
    TRY(check_policy(dns["nameserver-policy"], sets));
    TRY(check_servers(list_in(dns, "proxy-server-nameserver")));
    TRY(check_policy(dns["proxy-server-nameserver-policy"], sets));
    TRY(check_servers(list_in(dns, "direct-nameserver")));
    if (is_emptied("default-nameserver"))
        return fail("default nameserver should have at least one nameserver");
    TRY(check_servers(list_in(dns, "default-nameserver")));
    for (auto const& server : list_in(dns, "default-nameserver"))
        if (auto const [scheme, host, _] = read_server(text_of(server));
            scheme != "system" && !is_address(host))
            return fail("default nameserver should be pure IP");
    return check_fake_addresses(dns, sets);
}

Result<> check_sniffer(Value const& config) {
    constexpr std::string_view known[] = {"http", "tls", "quic"};
    auto const& sniffer = config["sniffer"];
    auto const& sets = config["rule-providers"];
    for (auto const& [name, protocol] : mapping_in(sniffer, "sniff")) {
        for (auto const& ports : list_in(protocol, "ports"))
            TRY(check_values("sniffed ports", Mapping{{"ports", ports}}));
        if (std::ranges::find(known, ascii_lower(text_of(name))) == std::end(known))
            return fail("not find the sniffer[{}]", text_of(name));
    }
    for (auto const key : {"force-domain", "skip-domain"})
        for (auto const& name : list_in(sniffer, key))
            if (auto const checked = check_domain(text_of(name), sets); !checked)
                return fail("error in {}, error:{}", key, checked.failure().full());
    for (auto const key : {"skip-src-address", "skip-dst-address"})
        for (auto const& network : list_in(sniffer, key))
            if (auto const checked = check_network(text_of(network), sets); !checked)
                return fail("error in {}, error:{}", key, checked.failure().full());
    return {};
}

}  // namespace tolmo::standin
