#include "brask-tolmo-config-render/missing_geo_data.h"

#include <algorithm>

#include <fmt/ranges.h>

#include "base/ascii_lower.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/rule.h"
#include "brask-tolmo-config-render/targets.h"
#include "data/content.h"
#include "data/core_boolean.h"
#include "platform/address.h"

namespace tolmo {

namespace {

constexpr std::string_view stand_in_name = "Until the geo data are there";

// Whether a rule, or a name in the settings such as "geosite:cn", is lost. Also notes the missing files that it needs.
using IsLost = std::function<bool(Value const&)>;

// Rules

// The local network: connections to its addresses, without a name or with one that only home and company networks use. For
// other names, a local address can be a censor's answer. The core looks up each name that reaches GEOIP, so the other condition
// comes first.
constexpr std::string_view is_local =
    R"(AND,((DOMAIN-REGEX,(^[^.]*|\.(lan|local|home\.arpa|internal))$),(GEOIP,LAN)))";

// Passing over a lost "GEOSITE,cn,DIRECT" is safe: what the profile sends through a node didn't match it. Not so GEOIP:
// it also looks up the address, without which a later "IP-CIDR,…,Main,no-resolve" finds nothing.
bool can_be_passed_over(Rule const& rule) {
    return rule.type == "GEOSITE" &&
           (rule.target == "DIRECT" || rule.target == "REJECT" || rule.target == "REJECT-DROP");
}

// Keeps the rules up to the first lost one that can't be passed over. Three others take the place of the rest.
List without_lost_rules(List const& rules, bool has_nodes, IsLost const& is_lost) {
    List kept;
    bool is_ended = false;
    for (auto const& line : rules) {
        auto const rule = parse_rule(text_in(line));
        bool const lost = is_lost(line);  // asked also behind the end, to note each file that is needed
        is_ended |= has_nodes && lost && !can_be_passed_over(rule);
        if (is_ended) continue;
        if (!lost)
            kept.append(line);
        else if (ascii_lower(rule.payload) == "private")
            kept.append(fmt::format("{},{}", is_local, rule.target));
    }
    if (!is_ended) return kept;
    kept.append(fmt::format("{},DIRECT", is_local));
    kept.append(fmt::format("MATCH,{}", stand_in_name));
    // For UDP, the core passes over a node that carries none, and would connect directly if no rule were left.
    kept.append("MATCH,REJECT");
    return kept;
}

// Its members are nodes with a server elsewhere, so no choice of the user makes it connect directly. There are two exceptions:
// - Programs on this machine and interfaces, such as a VPN's, may connect directly. They are members only if the profile has
//   no other nodes: with all data, it couldn't use others either.
// - If all nodes are in lists, the group connects directly until one has loaded: the core couldn't load any otherwise.
//
// The program has it use the node that is chosen in other groups (core/selection/chosen_nodes.h). By itself, it passes over
// those that don't answer: the first one in a subscription is often only a notice, such as "expires 2027-01-01". If none
// answers, it uses the first one, so nothing connects.
Mapping stand_in_group(Mapping const& config) {
    List nodes, last_resorts, interfaces;
    auto const direct = direct_nodes(config);
    for (auto const& node : list_in(config["proxies"])) {
        auto const name = core_name_of(node).value_or("");
        if (direct.contains(name)) continue;
        if (has_own_interface(node))
            interfaces.append(name);
        else if (is_loopback(text_in(node.untagged()["server"])))
            last_resorts.append(name);
        else
            nodes.append(name);
    }
    for (auto const& name : interfaces) last_resorts.append(name);
    bool const has_lists = !mapping_in(config["proxy-providers"]).empty();
    if (nodes.empty() && !has_lists) nodes = last_resorts;
    last_resorts.append("COMPATIBLE");  // a direct connection
    return {{"name", stand_in_name},
            {"type", "fallback"},
            {"hidden", true},
            {"proxies", nodes},
            {"include-all-providers", true},
            {"exclude-type", has_lists ? fmt::format("{}", fmt::join(node_types_without_server, "|")) : ""},
            {"url", "http://www.gstatic.com/generate_204"},
            {"interval", 300},
            {"empty-fallback", last_resorts[0]}};  // used only without members: until a list has loaded
}

// Names

// Lost names stand in lists, as in "fake-ip-filter", or are keys, as in "nameserver-policy".
Mapping without_lost_names(Mapping section, IsLost const& is_lost) {
    for (auto [_, setting] : section.edit()) {
        if (auto* names = setting.edit_untagged().list()) std::erase_if(names->edit(), is_lost);
        if (!setting.untagged().mapping()) continue;
        Mapping kept;
        for (auto const& [name, value] : mapping_in(setting))
            if (!is_lost(name)) kept.set(name, value);
        setting = kept;
    }
    return section;
}

// A question for a name goes out, too, and a lost entry may have sent it through a node. So once there is one, the core asks
//     "proxy-server-nameserver"  for nodes, and for nothing else
//     "direct-nameserver"        for sites that a rule connects directly, and for nothing else
//     "nameserver-policy"        for the local network, and for names whose entry comes before the first lost one
//     "nameserver"               for all others: public servers, through the stand-in group.
// Asking directly for sites that are connected directly reveals nothing new: the connection itself shows the site. The first
// entry that fits a name counts, so those before a lost one have the same servers asked as with all data.
Mapping safe_dns(Mapping whole, bool has_nodes, IsLost const& is_lost) {
    // A lost filter changes no server, so it doesn't count below. Without it, all names get made-up addresses, and nobody is
    // asked for them before a program connects.
    if (std::ranges::any_of(list_in(whole["fake-ip-filter"]), is_lost))
        for (auto const key : {"fake-ip-filter", "fake-ip-filter-mode"}) whole.remove_in_order(key);
    auto dns = without_lost_names(whole, is_lost);
    bool has_lost = dns != whole;
    if (!list_in(whole["fallback"]).empty()) {
        // These servers are asked for listed names, and where the answer of the first ones lies abroad.
        auto const& filter = whole["fallback-filter"].untagged();
        auto const country = text_in(filter["geoip-code"]);
        has_lost |= core_boolean(filter["geoip"]) != false &&
                    is_lost(fmt::format("geoip:{}", country.empty() ? "cn" : country));
        for (auto const& list : list_in(filter["geosite"]))
            has_lost |= is_lost(fmt::format("geosite:{}", text_in(list)));
    }
    if (!has_lost) return whole;
    dns.remove_in_order("fallback");
    if (!has_nodes) return dns;

    // The profile's own servers. With "respect-rules", only those for nodes may be asked directly.
    bool const only_for_nodes = core_boolean(whole["respect-rules"]) == true;
    auto own = list_in(whole[only_for_nodes ? "proxy-server-nameserver" : "nameserver"]);
    if (own.empty()) own = List::of("https://doh.pub/dns-query", "tls://223.5.5.5:853");  // as the core does
    if (list_in(dns["proxy-server-nameserver"]).empty()) {
        dns.set("proxy-server-nameserver", own);
        dns.set("proxy-server-nameserver-policy", mapping_in(dns["nameserver-policy"]));
    }
    if (list_in(dns["direct-nameserver"]).empty()) {
        dns.set("direct-nameserver", own);
        dns.set("direct-nameserver-follow-policy", true);
    }
    // The names of the local network. "*" stands only for those without a dot, such as "printer".
    own.append("system");
    Mapping policy{{"*,+.home.arpa,+.internal,+.lan,+.local", own}};
    for (auto const& [names, servers] : mapping_in(whole["nameserver-policy"])) {
        if (is_lost(names)) break;
        policy.set(names, servers);
    }
    dns.set("nameserver-policy", policy);
    dns.set("nameserver", List::of(fmt::format("https://1.1.1.1/dns-query#{}", stand_in_name),
                                   fmt::format("https://8.8.8.8/dns-query#{}", stand_in_name)));
    dns.remove_in_order("prefer-h3");  // few nodes carry HTTP/3
    return dns;
}

}  // namespace

bool is_stand_in_group(std::string_view name) { return name == stand_in_name; }

std::set<std::string> leave_out_geo_data(Mapping& config, std::set<std::string_view> const& missing,
                                         ListsWithoutGeoData const& lists,
                                         std::set<std::string_view> const& without_china) {
    if (missing.empty() && lists.empty() && without_china.empty()) return {};
    std::set<std::string> needed_files;
    std::set<std::string_view> lost_sets;
    bool names_are_lost = false, addresses_are_lost = false, sub_rules_are_lost = false;
    auto reduced = config;
    auto sets = mapping_in(config["rule-providers"]);
    for (auto const& [name, files] : lists) {
        lost_sets.insert(as_condition_value(name));
        needed_files.insert(files.begin(), files.end());
        // These lines would make the core look for the missing data at each start.
        if (auto* set = sets.edit(name); set && set->edit_untagged().mapping())
            set->edit_untagged().mapping()->set("payload", List());
    }
    if (!sets.empty()) reduced.set("rule-providers", sets);

    IsLost const is_lost = [&](Value const& rule_or_name) {
        bool lost = names_are_lost;
        for_each_condition(text_in(rule_or_name), [&](std::string_view type, std::string_view value) {
            auto const file = geo_data::file_for(type, value, config);
            bool const lacks_data = missing.contains(file) ||
                                    (without_china.contains(file) && geo_data::list_name(value) == "cn");
            if (lacks_data) needed_files.emplace(file);
            bool const is_about_addresses = type == "geoip" || type == "rule-set" || type.starts_with("ip-");
            lost |= lacks_data || (addresses_are_lost && is_about_addresses) ||
                    (type == "rule-set" && lost_sets.contains(value)) ||
                    (type == "sub-rule" && sub_rules_are_lost);
        });
        return lost;
    };
    bool const has_nodes = tolmo::has_nodes(config);
    if (auto* dns = reduced.edit("dns")) *dns = safe_dns(mapping_in(*dns), has_nodes, is_lost);
    if (auto* sniffer = reduced.edit("sniffer")) *sniffer = without_lost_names(mapping_in(*sniffer), is_lost);
    // Rules go by the names that the sniffer finds, and by the addresses that "dns" gives to names.
    auto const differs = [&](std::string_view key) {
        return has_nodes && mapping_in(reduced[key]) != mapping_in(config[key]);
    };
    names_are_lost = differs("sniffer");
    addresses_are_lost = differs("dns");
    auto sub_rules = mapping_in(config["sub-rules"]);
    for (auto const& [_, rules] : sub_rules)
        sub_rules_are_lost |= std::ranges::count_if(list_in(rules), is_lost) > 0;
    if (auto* rules = reduced.edit("rules")) *rules = without_lost_rules(list_in(*rules), has_nodes, is_lost);
    for (auto [_, rules] : sub_rules.edit()) rules = without_lost_rules(list_in(rules), has_nodes, is_lost);
    if (!sub_rules.empty()) reduced.set("sub-rules", sub_rules);

    if (has_nodes) {
        auto groups = list_in(config["proxy-groups"]);
        // A profile that was copied from the core's configuration has one, too.
        std::erase_if(groups.edit(),
                      [](Value const& old) { return old.untagged()["name"] == stand_in_name; });
        groups.append(stand_in_group(config));
        reduced.set("proxy-groups", groups);
    }
    if (!needed_files.empty()) config = reduced;
    return needed_files;
}

}  // namespace tolmo
