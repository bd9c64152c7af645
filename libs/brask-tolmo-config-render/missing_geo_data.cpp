#include "brask-tolmo-config-render/missing_geo_data.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "base/ascii_lower.h"
#include "base/white_space.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/rule.h"
#include "brask-tolmo-config-render/targets.h"
#include "data/content.h"
#include "data/core_boolean.h"

namespace tolmo {

namespace {

constexpr std::string_view stand_in_name = "Until the geo data are there";

// Names that aren't public: for the DNS settings, and as a condition. The data call them "private".
constexpr std::string_view local_names = "*,+.lan,+.local,+.home.arpa,+.internal";
constexpr std::string_view is_local_name = R"(DOMAIN-REGEX,(^[^.]+|\.(lan|local|home\.arpa|internal))$)";
constexpr std::string_view has_no_address =
    "(NOT,((IP-CIDR,0.0.0.0/0,no-resolve))),(NOT,((IP-CIDR6,::/0,no-resolve)))";

// "GEOSITE" of "GEOSITE,cn,DIRECT", or "geosite" of "geosite:cn".
std::string_view first_word(std::string_view text) {
    return trimmed(text.substr(0, text.find_first_of("(),:")));
}

// The core's own.
List usual_servers() { return List::of("https://doh.pub/dns-query", "tls://223.5.5.5:853"); }

class GeoDataRemoval {
public:
    GeoDataRemoval(Mapping const& config, std::set<std::string_view> const& missing)
        : config_(config), whole_(config), missing_(missing) {}

    std::set<std::string> run(Mapping& config, ListsWithoutGeoData const& lists) {
        for (auto const& [name, files] : lists) {
            lost_sets_[first_word(name)] = true;
            left_out_.insert(files.begin(), files.end());
        }
        auto sets = mapping_in(whole_["rule-providers"]);
        for (auto [name, set] : sets.edit()) {
            bool is_lost = false;
            for (auto const& rule : list_in(set["payload"]))  // it may name another set, which may be lost
                is_lost |= lacks_data(rule) | ascii_lower(text_in(rule)).contains("rule-set");
            if (!is_lost) continue;
            lost_sets_[first_word(core_key_name(name.untagged()).value_or(""))] = true;
            set.edit_untagged().mapping()->set("payload", List());
        }
        auto sub_rules = mapping_in(whole_["sub-rules"]);
        for (auto const& [_, rules] : sub_rules)
            for (auto const& rule : list_in(rules)) sub_rules_are_lost_ |= lacks_data(rule);
        for (auto [_, rules] : sub_rules.edit()) rules = without_lost_rules(list_in(rules));
        auto sniffer = mapping_in(whole_["sniffer"]);
        for (auto const key : {"force-domain", "skip-domain", "skip-src-address", "skip-dst-address"})
            remove_lost_names(sniffer, key);

        replace(config_, "rule-providers", sets);
        replace(config_, "sub-rules", sub_rules);
        replace(config_, "rules", without_lost_rules(list_in(whole_["rules"])));
        replace(config_, "dns", without_lost_names(mapping_in(whole_["dns"])));
        replace(config_, "sniffer", sniffer);
        if (!left_out_.empty()) config = config_;
        return std::move(left_out_);
    }

private:
    static void replace(Mapping& settings, std::string_view key, Value value) {
        if (settings.contains(key)) settings.set(key, std::move(value));
    }

    // What needs missing data

    bool lacks(std::string_view file) {
        if (!missing_.contains(file)) return false;
        left_out_.emplace(file);
        return true;
    }
    bool lacks_addresses() {
        return lacks(core_boolean(whole_["geodata-mode"]).value_or(false) ? geo_data::addresses_as_list
                                                                          : geo_data::addresses);
    }
    bool lacks_data_for(std::string_view type, std::string_view payload) {
        if (type == "geosite") return lacks(geo_data::sites);
        if (type == "geoip" || type == "src-geoip") return ascii_lower(payload) != "lan" && lacks_addresses();
        if (type == "ip-asn" || type == "src-ip-asn") return lacks(geo_data::networks);
        return type == "sub-rule" ? sub_rules_are_lost_ : type == "rule-set" && lost_sets_.contains(payload);
    }

    // Looks at each condition of a rule, however deep it lies in others: "AND,((NETWORK,udp),(GEOSITE,cn)),DIRECT".
    // Also at a name in the settings: "geosite:cn", "a.example,geosite:cn" or "rule-set:a,b".
    bool lacks_data(Value const& rule_or_name) {
        auto rest = text_in(rule_or_name);
        // Most rules are about single names or addresses, and a profile can have 50,000.
        if ((rest.starts_with("DOMAIN") || rest.starts_with("IP-CIDR")) && !rest.contains('(')) return false;
        std::string type;
        for (bool is_lost = false, is_list = false;;) {
            auto const word = first_word(rest);
            is_lost |= lacks_data_for(type, word);
            auto const end = rest.find_first_of("(),:");
            if (end == rest.npos) return is_lost;
            is_list = rest[end] == ':' || (is_list && rest[end] == ',');
            if (!is_list || rest[end] == ':') type = ascii_lower(word);
            rest.remove_prefix(end + 1);
        }
    }

    // Rules

    List without_lost_rules(List const& rules) {
        List kept;
        bool is_ended = false;
        for (auto const& line : rules) {
            bool const is_lost = lacks_data(line);  // also behind the end, to find each file that is needed
            if (is_ended) continue;
            if (!is_lost)
                kept.append(line);
            else if (has_nodes_)
                is_ended = !replace_lost_rule(parse_rule(text_in(line), true), kept);
        }
        return kept;
    }

    // Returns whether the rules behind it still count.
    bool replace_lost_rule(Rule const& rule, List& kept) {
        if (rule.target == "DIRECT" || rule.target == "REJECT" || rule.target == "REJECT-DROP") {  // no node
            bool const is_private = ascii_lower(rule.payload) == "private";
            if (rule.type == "GEOSITE") {
                if (is_private) kept.append(fmt::format("{},{}", is_local_name, rule.target));
                return true;
            }
            // Without "no-resolve", it has the addresses of all names looked up, and the rules behind it rely on that.
            if (rule.type == "GEOIP" || rule.type == "IP-ASN") {
                auto const condition = is_private ? "GEOIP,LAN" : "IP-CIDR,255.255.255.255/32";
                kept.append(fmt::format("{},{}{}", condition, rule.target, rule.options));
                return true;
            }
        }
        kept.append("GEOIP,LAN,DIRECT,no-resolve");
        // A server elsewhere can have such a name too. Known local addresses have met the rule above.
        kept.append(fmt::format("AND,(({}),{}),DIRECT", is_local_name, has_no_address));
        kept.append(fmt::format("MATCH,{}", stand_in()));
        // For UDP, if the node carries none: the core would connect it directly.
        kept.append("MATCH,REJECT");
        return false;
    }

    // Has all nodes. The user's choices are told to it. It passes over nodes that don't answer: the first one in a
    // subscription is often only a notice, such as "expires 2027-01-01".
    std::string_view stand_in() {
        if (std::exchange(has_stand_in_, true)) return stand_in_name;
        auto groups = list_in(whole_["proxy-groups"]);
        // A profile that was copied from the core's configuration has one, too.
        std::erase_if(groups.edit(),
                      [](Value const& group) { return text_in(group.untagged()["name"]) == stand_in_name; });
        Mapping group{{"name", stand_in_name},
                      {"type", "url-test"},
                      {"hidden", true},
                      {"include-all", true},
                      {"exclude-type", "direct|reject|dns|rematch"},
                      {"url", "http://www.gstatic.com/generate_204"},
                      {"interval", 300}};
        auto const& nodes = list_in(whole_["proxies"]);
        if (auto const vpn = std::ranges::find_if(nodes, has_own_interface); vpn != nodes.end())
            group.set("empty-fallback", vpn->untagged()["name"]);
        leave_out_local_nodes(group);
        groups.append(std::move(group));
        config_.set("proxy-groups", groups);
        return stand_in_name;
    }

    // Such a node is a program on this machine, which may connect directly: some only disguise the traffic to certain sites. It
    // is used if there are no others.
    void leave_out_local_nodes(Mapping& group) const {
        std::vector<std::string> patterns;
        for (auto const& node : list_in(whole_["proxies"])) {
            auto const server = text_in(node.untagged()["server"]);
            if (server != "localhost" && server != "::1" && !server.starts_with("127.")) continue;
            auto const name = core_name(node.untagged()["name"].untagged()).value_or("");
            std::string pattern;
            for (unsigned char const c : name.view())
                pattern += c < 0x80 ? fmt::format("\\x{:02x}", c) : std::string(1, static_cast<char>(c));
            patterns.push_back(std::move(pattern));
            if (!group.contains("empty-fallback")) group.set("empty-fallback", name);
        }
        if (!patterns.empty()) group.set("exclude-filter", fmt::format("^({})$", fmt::join(patterns, "|")));
    }

    // Names

    bool remove_lost_names(Mapping& settings, std::string_view key) {
        auto names = list_in(settings[key]);
        if (std::erase_if(names.edit(), [&](Value const& name) { return lacks_data(name); }) == 0)
            return false;
        settings.set(key, names);
        return true;
    }

    Mapping without_lost_names(Mapping dns) {
        // In any other mode than the usual one, this list tells for which names no server is asked. Without it, for none.
        auto const mode = text_in(dns["fake-ip-filter-mode"]);
        if (remove_lost_names(dns, "fake-ip-filter") && !mode.empty() && mode != "blacklist")
            for (auto const key : {"fake-ip-filter", "fake-ip-filter-mode"}) dns.remove_in_order(key);
        Mapping for_nodes;
        for (auto const& [name, servers] : mapping_in(dns["proxy-server-nameserver-policy"]))
            if (!lacks_data(name)) for_nodes.set(name, servers);
        replace(dns, "proxy-server-nameserver-policy", for_nodes);

        // The second servers are asked for certain names, and where the answer of the first ones lies abroad.
        auto const filter = mapping_in(dns["fallback-filter"]);
        bool is_lost = !list_in(dns["fallback"]).empty() &&
                       ((core_boolean(filter["geoip"]).value_or(true) && lacks_addresses()) |
                        (!list_in(filter["geosite"]).empty() && lacks(geo_data::sites)));
        if (is_lost) dns.remove_in_order("fallback");
        if (list_in(dns["nameserver"]).empty()) dns.set("nameserver", usual_servers());
        bool const has_direct = !list_in(dns["direct-nameserver"]).empty();
        // Of several entries for a name, the core uses the last. So those of the profile come after this one.
        Mapping policy{{local_names, dns[has_direct ? "direct-nameserver" : "nameserver"]}};
        for (auto const& [name, servers] : mapping_in(dns["nameserver-policy"])) {
            bool const lacks_list = lacks_data(name);
            is_lost |= lacks_list;
            if (!lacks_list || ascii_lower(text_in(name)).contains("private"))
                policy.set(lacks_list ? local_names : name, servers);
        }
        if (!is_lost) return dns;
        dns.set("nameserver-policy", policy);
        if (has_nodes_) ask_through_nodes(dns);
        // Direct connections would ask the same servers as all others, which may answer only through a node.
        if (!has_direct && !list_in(dns["proxy-server-nameserver"]).empty()) {
            dns.set("direct-nameserver", dns["proxy-server-nameserver"]);
            dns.set("direct-nameserver-follow-policy", true);
        }
        return dns;
    }

    // Those of the profile that aren't asked through a node, since the nodes' own names must be known first.
    List servers_for_nodes() const {
        // "#h3=true&Main" names a group, and "#h3=true" none. The core knows "#DIRECT", too.
        auto const needs_node = [](std::string_view server) {
            auto const options = server.substr(std::min(server.find('#'), server.size() - 1) + 1);
            return std::ranges::any_of(std::views::split(options, '&'), [](auto const option) {
                std::string_view const text(option.begin(), option.end());
                return !text.empty() && !text.contains('=') && text != "DIRECT";
            });
        };
        List servers;
        auto const add = [&](Value const& given) {
            for (auto const& server : given.list() ? *given.list() : List::of(given))
                if (auto const text = text_in(server);
                    !text.empty() && !text.starts_with("rcode:") && !needs_node(text))
                    servers.append(server);
        };
        add(whole_["dns"]["nameserver"]);
        // Those for a list such as "geosite:cn" know all names, and those for a single name perhaps only that.
        for (auto const& [name, given] : mapping_in(whole_["dns"]["nameserver-policy"]))
            if (servers.empty() && ascii_lower(text_in(name)).starts_with("geosite:")) add(given);
        return servers.empty() ? usual_servers() : servers;
    }

    // All names but those of nodes, local ones, and those in the entries before the first lost one. By the answers of another
    // server, a rule about addresses could connect a site directly, too.
    void ask_through_nodes(Mapping& dns) {
        if (list_in(dns["proxy-server-nameserver"]).empty()) {
            dns.set("proxy-server-nameserver", servers_for_nodes());
            dns.set("proxy-server-nameserver-policy", dns["nameserver-policy"]);
        }
        Mapping policy{{local_names, dns["nameserver-policy"][local_names]}};
        for (auto const& [name, servers] : mapping_in(whole_["dns"]["nameserver-policy"])) {
            if (lacks_data(name)) break;
            policy.set(name, servers);
        }
        dns.set("nameserver-policy", policy);
        dns.set("nameserver", List::of(fmt::format("https://1.1.1.1/dns-query#{}", stand_in()),
                                       fmt::format("https://8.8.8.8/dns-query#{}", stand_in())));
        for (auto const key : {"fallback", "prefer-h3"}) dns.remove_in_order(key);  // few nodes carry HTTP/3
    }

    Mapping config_;
    Mapping const whole_;
    std::set<std::string_view> const& missing_;
    bool const has_nodes_ = has_nodes(whole_);
    std::set<std::string> left_out_;
    NameMap<bool> lost_sets_;
    bool sub_rules_are_lost_ = false;
    bool has_stand_in_ = false;
};

}  // namespace

bool is_stand_in_group(std::string_view name) { return name == stand_in_name; }

std::set<std::string> leave_out_geo_data(Mapping& config, std::set<std::string_view> const& missing,
                                         ListsWithoutGeoData const& lists) {
    return missing.empty() && lists.empty() ? std::set<std::string>()
                                            : GeoDataRemoval(config, missing).run(config, lists);
}

}  // namespace tolmo
