#include "brask-tolmo-config-render/missing_geo_data.h"

#include <algorithm>
#include <ranges>
#include <utility>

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

// Names within home and company networks, for a rule and for the settings. The data call them "private".
constexpr std::string_view is_local_name = R"(DOMAIN-REGEX,(^[^.]+|\.(lan|local|home\.arpa|internal))$)";
constexpr std::string_view has_no_address =
    "(NOT,((IP-CIDR,0.0.0.0/0,no-resolve))),(NOT,((IP-CIDR6,::/0,no-resolve)))";
List local_names() { return List::of("*", "+.home.arpa", "+.internal", "+.lan", "+.local"); }

void replace(Mapping& settings, std::string_view key, Value value) {
    if (settings.contains(key)) settings.set(key, std::move(value));
}

List servers_in(Value const& given) { return given.list() ? *given.list() : List::of(given); }

class GeoDataRemoval {
public:
    GeoDataRemoval(Mapping& config, std::set<std::string_view> const& missing)
        : config_(config), missing_(missing) {}

    std::set<std::string> run(ListsWithoutGeoData const& lists) {
        auto sets = mapping_in(whole_["rule-providers"]);
        for (auto const& [name, files] : lists) {
            lost_sets_[as_condition_value(name)] = true;
            left_out_.insert(files.begin(), files.end());
            // At a start, the core would look for what each line names.
            if (auto* set = sets.edit(name); set && set->untagged().mapping())
                replace(*set->edit_untagged().mapping(), "payload", List());
        }
        replace(config_, "rule-providers", sets);

        auto sub_rules = mapping_in(whole_["sub-rules"]);
        // Then rules leading to them count as lost, too: if a node in them carries no UDP, the core goes on behind such a rule.
        for (auto const& [_, rules] : sub_rules)
            for (auto const& rule : list_in(rules)) sub_rules_are_lost_ |= lacks_data(rule);
        for (auto [_, rules] : sub_rules.edit()) rules = without_lost_rules(list_in(rules));
        replace(config_, "sub-rules", sub_rules);
        replace(config_, "rules", without_lost_rules(list_in(whole_["rules"])));

        replace(config_, "dns", dns_without_lost_names(mapping_in(whole_["dns"])));
        auto sniffer = mapping_in(whole_["sniffer"]);
        for (auto const key : {"force-domain", "skip-domain", "skip-src-address", "skip-dst-address"})
            replace(sniffer, key, without_lost_names(list_in(sniffer[key])));
        replace(config_, "sniffer", sniffer);

        if (left_out_.empty())
            config_ = whole_;
        else if (has_nodes_)
            add_stand_in();
        return std::move(left_out_);
    }

private:
    // A rule, by any of its conditions, or a name in the settings: "geosite:cn". Notes each missing file that it meets.
    bool lacks_data(Value const& rule_or_name) {
        auto const text = text_in(rule_or_name);
        // Most rules are about single names or addresses, and a profile can have 50,000.
        if ((text.starts_with("DOMAIN") || text.starts_with("IP-CIDR")) && !text.contains('(')) return false;
        bool is_lost = false;
        for_each_condition(text, [&](std::string_view type, std::string_view value) {
            auto const file = geo_data::file_for(type, value, whole_);
            bool const lacks_file = missing_.contains(file);
            if (lacks_file) left_out_.emplace(file);
            is_lost |= lacks_file || (type == "rule-set" && lost_sets_.contains(value)) ||
                       (type == "sub-rule" && sub_rules_are_lost_);
        });
        return is_lost;
    }

    // Rules

    // Keeps the rules up to the first lost one that may have led to a node. They decide first, so they do what they always did.
    // Four others take the place of the rest: these connect only the local network directly.
    List without_lost_rules(List const& rules) {
        List kept;
        bool is_ended = false;
        for (auto const& line : rules) {
            bool const is_lost = lacks_data(line);  // also behind the end, to find each file that is needed
            if (is_ended) continue;
            if (!is_lost)
                kept.append(line);
            else if (has_nodes_)
                is_ended = !replace_rule_without_node(parse_rule(text_in(line)), kept);
        }
        if (!is_ended) return kept;
        kept.append("GEOIP,LAN,DIRECT,no-resolve");
        // A server elsewhere can have such a name too, but then its address is often known.
        kept.append(fmt::format("AND,(({}),{}),DIRECT", is_local_name, has_no_address));
        kept.append(fmt::format("MATCH,{}", stand_in_name));
        kept.append("MATCH,REJECT");  // for UDP, if the node carries none: the core would connect it directly
        return kept;
    }

    // Keeps what a lost rule does without its data. Returns false, and does nothing, if it may have led to a node, or is more
    // than a plain one: such rules often keep UDP back, which would go out directly if the node carries none.
    static bool replace_rule_without_node(Rule const& rule, List& kept) {
        if (rule.target != "DIRECT" && rule.target != "REJECT" && rule.target != "REJECT-DROP") return false;
        bool const is_private = ascii_lower(rule.payload) == "private";
        if (rule.type == "GEOSITE") {
            if (is_private) kept.append(fmt::format("{},{}", is_local_name, rule.target));
            return true;
        }
        if (rule.type != "GEOIP" && rule.type != "IP-ASN") return false;
        // Without "no-resolve", it has the addresses of all names looked up, and the rules behind it rely on that.
        auto const condition = is_private ? "GEOIP,LAN" : "IP-CIDR,255.255.255.255/32";
        kept.append(fmt::format("{},{}{}", condition, rule.target, rule.options));
        return true;
    }

    // Names

    List without_lost_names(List names) {
        std::erase_if(names.edit(), [&](auto const& name) { return lacks_data(name); });
        return names;
    }

    Mapping without_lost_entries(Value const& policy) {
        Mapping left;
        for (auto const& [names, servers] : mapping_in(policy))
            if (!lacks_data(names)) left.set(names, servers);
        return left;
    }

    // The second servers are asked for certain names, and where the answer of the first ones lies abroad.
    bool lacks_data_for_second_servers(Mapping const& dns) {
        if (list_in(dns["fallback"]).empty()) return false;
        auto const& filter = dns["fallback-filter"].untagged();
        return (core_boolean(filter["geoip"]).value_or(true) && lacks_data("geoip:cn")) |
               (!list_in(filter["geosite"]).empty() && lacks_data("geosite:cn"));
    }

    Mapping dns_without_lost_names(Mapping dns) {
        auto const filter = list_in(dns["fake-ip-filter"]);
        if (without_lost_names(filter) != filter) {  // only local names have true addresses then
            dns.set("fake-ip-filter", local_names());
            dns.remove_in_order("fake-ip-filter-mode");
        }
        replace(dns, "proxy-server-nameserver-policy",
                without_lost_entries(dns["proxy-server-nameserver-policy"]));
        auto const all = mapping_in(dns["nameserver-policy"]);
        auto const left = without_lost_entries(all);
        if (!lacks_data_for_second_servers(dns) && left == all) return dns;
        if (has_nodes_)
            have_nodes_ask(dns, left);
        else
            replace(dns, "nameserver-policy", left);
        dns.remove_in_order("fallback");
        return dns;
    }

    // The core asks "direct-nameserver" for sites that it connects directly, "proxy-server-nameserver" for the nodes, and
    // "nameserver" for all other names, and for these if the first two are missing. Only the others may belong to a node, so
    // public servers are asked for them through the stand-in group. The first two get the profile's servers.
    // "nameserver-policy" comes before "nameserver", so it keeps only local names and servers.
    static void have_nodes_ask(Mapping& dns, Mapping const& left) {
        auto const local = local_policy(dns, left);
        auto const direct = direct_servers(dns);
        dns.set("nameserver", List::of(fmt::format("https://1.1.1.1/dns-query#{}", stand_in_name),
                                       fmt::format("https://8.8.8.8/dns-query#{}", stand_in_name)));
        dns.set("nameserver-policy", local);
        dns.remove_in_order("prefer-h3");  // few nodes carry HTTP/3
        if (list_in(dns["direct-nameserver"]).empty()) {
            dns.set("direct-nameserver", direct);
            dns.set("direct-nameserver-follow-policy", true);
        }
        if (list_in(dns["proxy-server-nameserver"]).empty()) {
            dns.set("proxy-server-nameserver", direct);
            dns.set("proxy-server-nameserver-policy", left);
        }
    }

    static Mapping local_policy(Mapping const& dns, Mapping const& left) {
        auto const own_for_direct = list_in(dns["direct-nameserver"]);
        Value for_local_names = own_for_direct.empty() ? usual_servers(dns) : own_for_direct;
        Mapping kept;
        for (auto const& [key, servers] : mapping_in(dns["nameserver-policy"])) {
            auto const names = ascii_lower(text_in(key));
            bool const has_local_servers = std::ranges::all_of(servers_in(servers), is_local_server);
            bool const is_local = !names.contains(',') && has_local_ending(names);
            if (left.contains(key) && (has_local_servers || is_local)) kept.set(key, servers);
            // Lists such as "geosite:private", also lost ones
            if (has_local_servers && names.contains(':')) for_local_names = servers;
        }
        Mapping policy;
        for (auto const& name : local_names()) policy.set(name, for_local_names);
        // Later, since the core takes the last of equal names.
        for (auto const& [names, servers] : kept) policy.set(names, servers);
        return policy;
    }

    // "10.0.0.1", "udp://[fd00::1]:53" or "system"
    static bool is_local_server(Value const& server) {
        auto text = text_in(server);
        if (text == "system" || text.starts_with("dhcp:")) return true;
        if (auto const end = text.find("://"); end != text.npos) text.remove_prefix(end + 3);
        text = text.substr(0, text.find_first_of("/#"));
        auto const address = SocketAddress::parse(text);
        auto const ip = address ? address->ip : IpAddress::parse(without_brackets(text));
        return ip && is_local_address(*ip);
    }

    static List direct_servers(Mapping const& dns) {
        auto servers = list_in(dns["proxy-server-nameserver"]);
        // Then the profile may reach its others only through a node.
        if (core_boolean(dns["respect-rules"]).value_or(false)) return servers;
        for (auto const& server : usual_servers(dns)) servers.append(server);
        // Servers for other lists may know only the names in these.
        for (auto const& [names, more] : mapping_in(dns["nameserver-policy"]))
            if (auto const list = ascii_lower(text_in(names));
                list.starts_with("geosite:") && list.contains("cn") && !list.contains('!'))
                for (auto const& server : servers_in(more)) servers.append(server);
        return servers;
    }

    static List usual_servers(Mapping const& dns) {
        auto const servers = list_in(dns["nameserver"]);
        return servers.empty() ? List::of("https://doh.pub/dns-query", "tls://223.5.5.5:853") : servers;
    }

    // Has only nodes, so no choice of the user makes it connect directly. The program has it use the node that is chosen in
    // other groups (core/selection/chosen_nodes.h). By itself, it passes over nodes that don't answer: the first one in a
    // subscription is often only a notice, such as "expires 2027-01-01".
    void add_stand_in() {
        // A node on this machine is a program, which may connect directly: some only disguise the traffic to certain sites. It
        // is used if there are no others, as is a VPN's interface. The core connects directly until lists have loaded.
        List nodes;
        Text last_resort = mapping_in(whole_["proxy-providers"]).empty() ? "REJECT" : "COMPATIBLE";
        for (auto const& node : list_in(whole_["proxies"])) {
            auto const name = core_name_of(node);
            if (!name) continue;
            auto const server = text_in(node.untagged()["server"]);
            bool const is_local = server == "localhost" || server == "::1" || server.starts_with("127.");
            if (is_local || has_own_interface(node))
                last_resort = *name;
            else
                nodes.append(*name);
        }
        if (nodes.empty()) nodes.append("REJECT");  // the core wants a member; "exclude-type" takes it out
        auto groups = list_in(whole_["proxy-groups"]);
        // A profile that was copied from the core's configuration has one, too.
        std::erase_if(groups.edit(),
                      [](Value const& group) { return text_in(group.untagged()["name"]) == stand_in_name; });
        groups.append(Mapping{{"name", stand_in_name},
                              {"type", "url-test"},
                              {"hidden", true},
                              {"proxies", nodes},
                              {"include-all-providers", true},
                              {"exclude-type", fmt::format("{}", fmt::join(node_types_without_server, "|"))},
                              {"url", "http://www.gstatic.com/generate_204"},
                              {"interval", 300},
                              {"empty-fallback", last_resort}});
        config_.set("proxy-groups", groups);
    }

    Mapping& config_;
    Mapping const whole_ = config_;
    std::set<std::string_view> const& missing_;
    bool const has_nodes_ = has_nodes(whole_);
    std::set<std::string> left_out_;
    NameMap<bool> lost_sets_;
    bool sub_rules_are_lost_ = false;
};

}  // namespace

bool is_stand_in_group(std::string_view name) { return name == stand_in_name; }

std::set<std::string> leave_out_geo_data(Mapping& config, std::set<std::string_view> const& missing,
                                         ListsWithoutGeoData const& lists) {
    return missing.empty() && lists.empty() ? std::set<std::string>()
                                            : GeoDataRemoval(config, missing).run(lists);
}

}  // namespace tolmo
