#include "brask-tolmo-config-render/missing_geo_data.h"

#include <algorithm>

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

// Names within home and company networks, for a rule and for the settings. The data call them "private". Servers elsewhere can
// have such names, too, so the core looks up the addresses of these names, and of no others.
constexpr std::string_view is_local_name =
    R"(AND,((DOMAIN-REGEX,(^[^.]+|\.(lan|local|home\.arpa|internal))$),(GEOIP,LAN)))";
constexpr std::string_view local_names = "*,+.home.arpa,+.internal,+.lan,+.local";

// Whether a rule, or a name in the settings such as "geosite:cn", needs missing data. Also notes which.
using IsLost = std::function<bool(Value const&)>;

// Rules

// "GEOSITE,cn,DIRECT" can't have led to a node, so the rules behind it may count. It keeps its place, with a condition that is
// never met, or for "private" one that needs no data. Null for any other lost rule, also for one with conditions in brackets:
// such rules often keep UDP back, which would go out directly if the node carries none.
Value rule_without_data(Rule const& rule) {
    if (rule.target != "DIRECT" && rule.target != "REJECT" && rule.target != "REJECT-DROP") return {};
    bool const is_private = ascii_lower(rule.payload) == "private";
    if (rule.type == "GEOSITE")
        return fmt::format("{},{}", is_private ? is_local_name : "DOMAIN,none.invalid", rule.target);
    // Without "no-resolve", these have the addresses of all names looked up, and the rules behind them rely on that.
    if (rule.type == "GEOIP" || rule.type == "IP-ASN")
        return fmt::format("{},{}{}", is_private ? "GEOIP,LAN" : "IP-CIDR,255.255.255.255/32", rule.target,
                           rule.options);
    return {};
}

// Keeps the rules up to the first lost one that may have led to a node. They decide first, as with all data.
// Four others take the place of the rest: these connect only the local network directly.
List without_lost_rules(List const& rules, bool has_nodes, IsLost const& is_lost) {
    List kept;
    bool is_ended = false;
    for (auto const& line : rules) {
        // Also looks at those behind the end, to note each file that is needed.
        auto const left = is_lost(line) ? rule_without_data(parse_rule(text_in(line))) : line;
        is_ended |= has_nodes && left.is_null();
        if (!is_ended && !left.is_null()) kept.append(left);
    }
    if (!is_ended) return kept;
    kept.append("GEOIP,LAN,DIRECT,no-resolve");
    kept.append(fmt::format("{},DIRECT", is_local_name));
    kept.append(fmt::format("MATCH,{}", stand_in_name));
    // For UDP, the core passes over a node that carries none, and would connect directly if no rule were left.
    kept.append("MATCH,REJECT");
    return kept;
}

// Has only nodes, so no choice of the user makes it connect directly. The program has it use the node that is chosen in other
// groups (core/selection/chosen_nodes.h). By itself, it passes over nodes that don't answer: the first one in a subscription
// is often only a notice, such as "expires 2027-01-01".
Mapping stand_in_group(List const& proxies) {
    List nodes;
    // Used while there are no nodes. COMPATIBLE is a direct connection: the core may load its lists of nodes through here. A
    // program on this machine or a VPN's interface comes before it, but isn't among the nodes, since it may connect directly.
    Text last_resort = "COMPATIBLE";
    for (auto const& node : proxies) {
        auto const name = core_name_of(node).value_or("");
        auto const host = text_in(node.untagged()["server"]);
        if (host == "localhost" || host == "::1" || host.starts_with("127.") || has_own_interface(node))
            last_resort = name;
        else
            nodes.append(name);
    }
    if (nodes.empty()) nodes.append("REJECT");  // the core wants a member; "exclude-type" takes this one out
    return {{"name", stand_in_name},
            {"type", "fallback"},
            {"hidden", true},
            {"proxies", nodes},
            {"include-all-providers", true},
            {"exclude-type", fmt::format("{}", fmt::join(node_types_without_server, "|"))},
            {"url", "http://www.gstatic.com/generate_204"},
            {"interval", 300},
            {"empty-fallback", last_resort}};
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

// Adds those of lost lists of domestic sites, since they answer where others are blocked. The servers for other lists may know
// only the names in them.
List with_domestic_servers(List servers, Value const& policy, IsLost const& is_lost) {
    for (auto const& [key, more] : mapping_in(policy)) {
        auto const names = ascii_lower(text_in(key));
        if (!is_lost(key) || !names.contains("cn") || names.contains('!')) continue;
        for (auto const& server : more.list() ? *more.list() : List::of(more))
            if (!text_in(server).starts_with("rcode:")) servers.append(server);
    }
    return servers;
}

// The core asks "proxy-server-nameserver" for nodes, "direct-nameserver" for sites that it connects directly, and "nameserver"
// for all other names. Only these may belong to a node. So once an entry is lost, the stand-in group asks public servers for
// them. "nameserver-policy" comes before "nameserver". If it has itself lost an entry, only its servers for local names stay.
Mapping safe_dns(Mapping whole, bool has_nodes, IsLost const& is_lost) {
    // Without a filter, all names get made-up addresses, so the core asks nobody before a program connects.
    if (std::ranges::any_of(list_in(whole["fake-ip-filter"]), is_lost))
        for (auto const key : {"fake-ip-filter", "fake-ip-filter-mode"}) whole.remove_in_order(key);
    auto dns = without_lost_names(whole, is_lost);
    // The second servers are asked where the answer of the first ones lies abroad, and for listed names.
    auto const& filter = whole["fallback-filter"].untagged();
    std::string needed = core_boolean(filter["geoip"]) == false ? "" : "geoip:cn,";
    if (!list_in(filter["geosite"]).empty()) needed += "geosite:cn";
    if (!list_in(whole["fallback"]).empty() && is_lost(needed)) dns.remove_in_order("fallback");
    if (dns == whole || !has_nodes) return dns;

    auto const& all = whole["nameserver-policy"];
    bool const is_policy_whole = dns["nameserver-policy"] == all;
    auto usual = list_in(dns["nameserver"]);
    if (usual.empty())
        usual = List::of("https://doh.pub/dns-query", "tls://223.5.5.5:853");  // as the core does
    Mapping policy{{local_names, usual}};
    for (auto const& [key, servers] : mapping_in(all)) {
        auto const names = ascii_lower(text_in(key));
        if (names.contains(':') && names.contains("private")) policy.set(local_names, servers);
        if (is_policy_whole || (has_local_ending(names) && !names.contains(','))) policy.set(key, servers);
    }
    usual = with_domestic_servers(usual, all, is_lost);
    if (list_in(dns["proxy-server-nameserver"]).empty()) {
        dns.set("proxy-server-nameserver", usual);
        dns.set("proxy-server-nameserver-policy", mapping_in(dns["nameserver-policy"]));
    }
    if (list_in(dns["direct-nameserver"]).empty()) {
        // The core doesn't apply "respect-rules" to these.
        dns.set("direct-nameserver",
                core_boolean(dns["respect-rules"]) == true ? dns["proxy-server-nameserver"] : usual);
        dns.set("direct-nameserver-follow-policy", true);
    }
    dns.set("nameserver-policy", policy);
    dns.set("nameserver", List::of(fmt::format("https://1.1.1.1/dns-query#{}", stand_in_name),
                                   fmt::format("https://8.8.8.8/dns-query#{}", stand_in_name)));
    for (auto const key : {"fallback", "prefer-h3"}) dns.remove_in_order(key);  // few nodes carry HTTP/3
    return dns;
}

}  // namespace

bool is_stand_in_group(std::string_view name) { return name == stand_in_name; }

std::set<std::string> leave_out_geo_data(Mapping& config, std::set<std::string_view> const& missing,
                                         ListsWithoutGeoData const& lists) {
    if (missing.empty() && lists.empty()) return {};
    std::set<std::string> left_out;
    std::set<std::string_view> lost_sets;
    bool sub_rules_are_lost = false;
    IsLost const is_lost = [&](Value const& rule_or_name) {
        bool lacks_data = false;
        for_each_condition(text_in(rule_or_name), [&](std::string_view type, std::string_view value) {
            if (value == "no-resolve") return;  // behind a group that is called "GeoIP"
            auto const file = geo_data::file_for(type, value, config);
            if (missing.contains(file)) left_out.emplace(file);
            lacks_data |= missing.contains(file) || (type == "rule-set" && lost_sets.contains(value)) ||
                          (type == "sub-rule" && sub_rules_are_lost);
        });
        return lacks_data;
    };

    auto left = config;
    auto sets = mapping_in(config["rule-providers"]);
    for (auto const& [name, files] : lists) {
        lost_sets.insert(as_condition_value(name));
        left_out.insert(files.begin(), files.end());
        // At a start, the core would look for what each line names.
        if (auto* set = sets.edit(name); set && set->edit_untagged().mapping())
            set->edit_untagged().mapping()->set("payload", List());
    }
    if (!sets.empty()) left.set("rule-providers", sets);

    bool const has_nodes = tolmo::has_nodes(config);
    auto sub_rules = mapping_in(config["sub-rules"]);
    for (auto const& [_, rules] : sub_rules)
        sub_rules_are_lost |= std::ranges::count_if(list_in(rules), is_lost) > 0;
    for (auto [_, rules] : sub_rules.edit()) rules = without_lost_rules(list_in(rules), has_nodes, is_lost);
    if (!sub_rules.empty()) left.set("sub-rules", sub_rules);
    if (auto* rules = left.edit("rules")) *rules = without_lost_rules(list_in(*rules), has_nodes, is_lost);

    if (auto* sniffer = left.edit("sniffer")) *sniffer = without_lost_names(mapping_in(*sniffer), is_lost);
    if (auto* dns = left.edit("dns")) *dns = safe_dns(mapping_in(*dns), has_nodes, is_lost);

    auto groups = list_in(config["proxy-groups"]);
    // A profile that was copied from the core's configuration has one, too.
    std::erase_if(groups.edit(), [](Value const& old) { return old.untagged()["name"] == stand_in_name; });
    groups.append(stand_in_group(list_in(config["proxies"])));
    if (has_nodes) left.set("proxy-groups", groups);

    if (!left_out.empty()) config = left;
    return left_out;
}

}  // namespace tolmo
