/*
 * Judges the names and addresses in the hosts, DNS and sniffer sections of a configuration, and
 * refuses a bad one with the message to show. The DNS and sniffer checks bundle the configuration
 * with the core's folder and hand both down, because an entry may point to a rule set elsewhere in
 * the configuration or call for geo data. Server texts are first split into scheme, host and port,
 * and then judged by those parts. The first failure ends a check, so the order of the steps
 * decides which message comes out when several things are wrong.
 */
#include "standins/core/names_check.h"

#include <algorithm>
#include <string>
#include <vector>

#include <fmt/ranges.h>

#include "base/ascii_lower.h"
#include "base/number.h"
#include "data/core_boolean.h"
#include "standins/core/addresses.h"
#include "standins/core/config.h"
#include "standins/core/downloads.h"
#include "standins/core/rule_check.h"
#include "standins/core/values.h"

namespace tolmo::standin {

namespace {
constexpr std::string_view server_schemes[] = {"udp",    "tcp",  "tls",   "http", "https",    "quic",
                                               "system", "dhcp", "rcode", "ts",   "tailscale"};

// Also "+.a.example", ".a.example" and "*.example".
bool is_domain(std::string_view text) {
    if (text.empty() || text.starts_with(' ') || text.ends_with(' ')) return false;
    // The search for ".." skips the first character, so "a..b" fails there while "..a" needs the
    // test of its own. substr(1) relies on the text not being empty, which the line above ensures.
    return !text.ends_with('.') && !text.substr(1).contains("..") && !text.starts_with("..");
}

// The configuration that names come from, and the core's folder.
struct Source {
    // Both are references, so a Source must not outlive the arguments of the check that made it.
    Value const& config;
    std::filesystem::path const& folder;
};

// "rule-set:a,b" names sets that must be there, and not hold what is `unfit` here.
Result<> check_sets(std::string_view names, Source const& source, std::string_view unfit,
                    std::string_view wanted) {
    for (auto const name : split(names, ',')) {
        auto const& set = source.config["rule-providers"][name];
        if (set.is_null()) return fail("not found rule-set: {}", name);
        // Only the one unfit behavior is refused; a set with a different one passes for domains
        // and networks alike.
        if (text_in(set, "behavior") == unfit)
            return fail("rule provider type error, except {},actual {}", wanted,
                        unfit == "ipcidr" ? "IPCIDR" : "Domain");
    }
    return {};
}

Result<> check_domain(std::string const& text, Source const& source) {
    // The lower-case copy serves only to recognise the prefix. Set names are cut from the original
    // text, after the 9 characters of "rule-set:", so their case still counts in the lookup.
    auto const lower = ascii_lower(text);
    if (lower.starts_with("geosite:")) return fetch_geo_data("GEOSITE", source.config, source.folder);
    if (lower.starts_with("rule-set:")) return check_sets(text.substr(9), source, "ipcidr", "domain");
    return is_domain(text) ? Result<>() : fail("invalid domain");
}

// The counterpart of check_domain() for networks: here sets of behavior "domain" are the unfit
// ones, and plain text must be a prefix.
Result<> check_network(std::string const& text, Source const& source) {
    auto const lower = ascii_lower(text);
    if (lower.starts_with("geoip:")) return fetch_geo_data("GEOIP", source.config, source.folder);
    if (lower.starts_with("rule-set:")) return check_sets(text.substr(9), source, "domain", "ipcidr");
    return check_prefix(text);
}

struct Server {
    std::string scheme, host, port;
};
Server read_server(std::string text) {
    // A bare address has to be taken whole before the search for a port, which would cut
    // "2001:db8::1" into the host "2001:db8:" and the port "1".
    if (is_address(text)) return {"udp", text, ""};
    if (text == "system") return {"system", "", ""};
    if (!text.contains("://")) text = "udp://" + text;
    auto const begin = text.find("://");
    // The place ends at the first "/", "#" or "?". If there is none, the count is huge and
    // substr() stops at the end of the text.
    auto const place = text.substr(begin + 3, text.find_first_of("/#?", begin + 3) - begin - 3);
    // In "[::1]" the last colon belongs to the address, so a closing bracket at the end means that
    // no port follows. In "[::1]:53" the last colon is the one before the port.
    auto const colon = place.ends_with(']') ? place.npos : place.rfind(':');
    auto host = place.substr(0, colon);
    if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
    if (host == "system") return {"system", "", ""};  // "dhcp://system"
    return {ascii_lower(text.substr(0, begin)), host, colon == place.npos ? "" : place.substr(colon + 1)};
}

Result<> check_servers(Value const& servers) {
    int position = 0;
    // A policy may give a single server as plain text, which is treated as a list of one.
    for (auto const& given : servers.list() ? *servers.list() : List::of(servers)) {
        auto const [scheme, host, port] = read_server(text_of(given));
        if (std::ranges::find(server_schemes, scheme) == std::end(server_schemes))
            return fail("DNS NameServer[{}] unsupport scheme: {}", position, scheme);
        // A port only has to read as a decimal number, and one left out passes. With "dhcp" the
        // part after the colon is not looked at.
        if (scheme != "dhcp" && !port.empty() && !parse_decimal<std::uint64_t>(port))
            return fail(
                "DNS NameServer[{}] format error: parse \"{}://{}:{}\": invalid port \":{}\" after host",
                position, scheme, host, port, port);
        if (host.contains(' '))
            return fail(
                "DNS NameServer[{}] format error: parse \"{}://{}\": invalid character \" \" in host name",
                position, scheme, host);
        ++position;
    }
    return {};
}

Result<> check_policy(Value const& policy, Source const& source) {
    if (!policy.mapping()) return {};
    // All servers are checked before any name, so a bad server in the last entry is reported ahead
    // of a bad name in the first.
    for (auto const& [_, servers] : *policy.mapping()) {
        if (!servers.text() && !servers.list()) return fail("value format error, must be string or array");
        TRY(check_servers(servers));
    }
    for (auto const& [names, _] : *policy.mapping()) {
        auto const text = text_of(names);
        // A colon marks forms such as "rule-set:a,b", whose commas separate sets, so the text goes
        // on unsplit. Without a colon the commas separate domains, as in "a.example,+.b.example".
        if (text.contains(':')) {
            TRY(check_domain(text, source));
            continue;
        }
        for (auto const domain : split(text, ','))
            if (!is_domain(domain)) return fail("DNS ResoverRule invalid domain: {}", domain);
    }
    return {};
}

// Rules whose target says which address a name gets.
Result<> check_fake_ip_rule(std::string const& text, Source const& source) {
    // A rule that cannot be read becomes an empty one, which the test of the action then refuses.
    auto const rule = read_rule(text).value_or({});
    auto const action = ascii_lower(rule.target);
    if (action != "fake-ip" && action != "real-ip")
        return fail("invalid action '{}', must be 'fake-ip' or 'real-ip'", action);
    TRY(check_rule(rule, source.config, source.folder));
    // Besides the types that begin with "DOMAIN", these are accepted. The test comes after
    // check_rule(), so a faulty rule of another type is reported for its own fault first.
    constexpr std::string_view about_names[] = {"GEOSITE", "RULE-SET", "MATCH"};
    if (!rule.type.starts_with("DOMAIN") &&
        std::ranges::find(about_names, rule.type) == std::end(about_names))
        return fail("rule type '{}' not supported, only domain-based rules allowed", rule.type);
    return {};
}

// The ranges are checked in every mode, but the filter and the limits on size only in fake-ip
// mode.
Result<> check_fake_addresses(Value const& dns, Source const& source) {
    auto const range = text_in(dns, "fake-ip-range");
    if (!range.empty()) {
        TRY(check_prefix(range));
        if (range.contains(':')) return fail("dns.fake-ip-range must be a IPv4 prefix");
    }
    auto const range6 = text_in(dns, "fake-ip-range6");
    // IPv6 counts as on unless the configuration turns it off; when it is off, the second range is
    // not checked here.
    if (!range6.empty() && core_boolean(source.config["ipv6"]).value_or(true)) {
        TRY(check_prefix(range6));
        if (!range6.contains(':')) return fail("dns.fake-ip-range6 must be a IPv6 prefix");
    }
    if (ascii_lower(text_in(dns, "enhanced-mode")) != "fake-ip") return {};
    // text() tells a range written as "" from one left out: the first is refused if the IPv6 range
    // is empty too, the second passes.
    if (dns["fake-ip-range"].text() && range.empty() && range6.empty())
        return fail("disallow `fake-ip-range` and `fake-ip-range6` both empty with fake-ip mode");
    // These lengths leave an IPv4 range of four, two or one addresses.
    if (range.ends_with("/30") || range.ends_with("/31") || range.ends_with("/32"))
        return fail("ipnet don't have valid ip");
    bool const has_rules = ascii_lower(text_in(dns, "fake-ip-filter-mode")) == "rule";
    int position = 0;
    for (auto const& entry : list_in(dns, "fake-ip-filter")) {
        auto const text = text_of(entry);
        // The arguments of context() are evaluated on success too, so position++ counts every
        // entry and the message names the right one, from 0.
        if (has_rules)
            TRY(check_fake_ip_rule(text, source)
                    .context("dns.fake-ip-filter[{}] [{}] error", position++, text));
        else
            TRY(check_domain(text, source));
    }
    return {};
}

// What decides between "nameserver" and "fallback".
Result<> check_fallback_filter(Value const& dns, Source const& source) {
    // Without fallback servers there is nothing to decide, so even a malformed filter passes.
    if (list_in(dns, "fallback").empty()) return {};
    auto const& filter = dns["fallback-filter"];
    // The geo test is on by default: a fallback list with no filter at all already needs the GEOIP
    // data.
    if (core_boolean(filter["geoip"]).value_or(true))
        TRY(fetch_geo_data("GEOIP", source.config, source.folder));
    int position = 0;
    for (auto const& network : list_in(filter, "ipcidr"))
        TRY(check_prefix(text_of(network)).context("DNS FallbackIP[{}] format error", position++));
    position = 0;
    for (auto const& domain : list_in(filter, "domain")) {
        if (!is_domain(text_of(domain)))
            return fail("DNS FallbackDomain[{}] format error: invalid domain", position);
        ++position;
    }
    return {};
}
}  // namespace

Result<> check_hosts(Value const& config) {
    for (auto const& [_, given] : mapping_in(config, "hosts")) {
        // A Panic is kept apart from an ordinary failure: main.cpp prints its message on standard
        // error and ends with code 2 when it finds one.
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

Result<> check_dns(Value const& config, std::filesystem::path const& folder) {
    auto const& dns = config["dns"];
    Source const source{config, folder};
    // True only for a list that is there and has no entries. A key left out is not "emptied", so
    // it passes the tests that use this.
    auto const is_emptied = [&](std::string_view key) { return dns[key].list() && dns[key].list()->empty(); };
    if (core_boolean(dns["enable"]).value_or(false) && is_emptied("nameserver"))
        return fail("if DNS configuration is turned on, NameServer cannot be empty");
    if (core_boolean(dns["respect-rules"]).value_or(false) && list_in(dns, "proxy-server-nameserver").empty())
        return fail("if “respect-rules” is turned on, “proxy-server-nameserver” cannot be empty");
    // From here on the lists are checked whether or not DNS is enabled.
    for (auto const key : {"nameserver", "fallback"}) TRY(check_servers(list_in(dns, key)));
    TRY(check_policy(dns["nameserver-policy"], source));
    TRY(check_servers(list_in(dns, "proxy-server-nameserver")));
    auto const& server_policy = dns["proxy-server-nameserver-policy"];
    TRY(check_policy(server_policy, source));
    // Comes after the policy's own check, so a bad entry in the policy is reported before the
    // missing servers.
    if (server_policy.mapping() && !server_policy.mapping()->empty() &&
        list_in(dns, "proxy-server-nameserver").empty())
        return fail("disallow empty `proxy-server-nameserver` when `proxy-server-nameserver-policy` is set");
    TRY(check_servers(list_in(dns, "direct-nameserver")));
    if (is_emptied("default-nameserver"))
        return fail("default nameserver should have at least one nameserver");
    TRY(check_servers(list_in(dns, "default-nameserver")));
    for (auto const& server : list_in(dns, "default-nameserver"))
        if (auto const [scheme, host, _] = read_server(text_of(server));
            scheme != "system" && !is_address(host))
            return fail("default nameserver should be pure IP");
    TRY(check_fake_addresses(dns, source));
    return check_fallback_filter(dns, source);
}

Result<> check_sniffer(Value const& config, std::filesystem::path const& folder) {
    constexpr std::string_view known[] = {"http", "tls", "quic"};
    auto const& sniffer = config["sniffer"];
    Source const source{config, folder};
    for (auto const& [name, protocol] : mapping_in(sniffer, "sniff")) {
        // check_values() is given a mapping, so each entry is wrapped in one under "ports". This
        // runs before the test of the name, so bad ports under an unknown protocol are reported as
        // bad ports.
        for (auto const& ports : list_in(protocol, "ports"))
            TRY(check_values("sniffed ports", Mapping{{"ports", ports}}));
        if (std::ranges::find(known, ascii_lower(text_of(name))) == std::end(known))
            return fail("not find the sniffer[{}]", text_of(name));
    }
    // Both lists take what check_domain() takes, including "geosite:" and "rule-set:" entries; the
    // key goes into the message to tell them apart.
    for (auto const key : {"force-domain", "skip-domain"})
        for (auto const& name : list_in(sniffer, key))
            if (auto const checked = check_domain(text_of(name), source); !checked)
                return fail("error in {}, error:{}", key, checked.failure().full());
    for (auto const key : {"skip-src-address", "skip-dst-address"})
        for (auto const& network : list_in(sniffer, key))
            if (auto const checked = check_network(text_of(network), source); !checked)
                return fail("error in {}, error:{}", key, checked.failure().full());
    return {};
}

}  // namespace tolmo::standin
