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
#include "platform/address.h"

namespace tolmo {

namespace {

constexpr std::string_view stand_in_name = "Until the geo data are there";

// Names that aren't public: for the DNS settings, and as a condition. The data call them "private".
constexpr std::string_view local_names[] = {"*", "+.home.arpa", "+.internal", "+.lan", "+.local"};
constexpr std::string_view is_local_name = R"(DOMAIN-REGEX,(^[^.]+|\.(lan|local|home\.arpa|internal))$)";
constexpr std::string_view has_no_address =
    "(NOT,((IP-CIDR,0.0.0.0/0,no-resolve))),(NOT,((IP-CIDR6,::/0,no-resolve)))";

// Whether a name server is asked through a group or node: "https://a.example#h3=true&Main". "#DIRECT" is none.
bool needs_node(Value const& server) {
    auto const text = text_in(server);
    auto const options = text.substr(std::min(text.find('#'), text.size()));
    return std::ranges::any_of(std::views::split(options.substr(options.empty() ? 0 : 1), '&'),
                               [](auto const part) {
                                   std::string_view const option(part.begin(), part.end());
                                   return !option.empty() && !option.contains('=') && option != "DIRECT";
                               });
}

List servers_in(Value const& given) { return given.list() ? *given.list() : List::of(given); }

class GeoDataRemoval {
public:
    GeoDataRemoval(Mapping const& config, std::set<std::string_view> const& missing)
        : config_(config), whole_(config), missing_(missing) {}

    std::set<std::string> run(Mapping& config, ListsWithoutGeoData const& lists) {
        for (auto const& [name, files] : lists) {
            lost_sets_[as_condition_value(name)] = true;
            left_out_.insert(files.begin(), files.end());
        }
        auto sets = mapping_in(whole_["rule-providers"]);
        for (auto [name, set] : sets.edit())
            if (lists.contains(core_key_name(name.untagged()).value_or("").str()) && set.untagged().mapping())
                // At a start, the core would look for what each line names.
                replace(*set.edit_untagged().mapping(), "payload", List());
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

    // Also what lacks it in a condition of a rule, or in a name of the settings: "geosite:cn".
    bool lacks_data(Value const& rule_or_name) {
        auto const text = text_in(rule_or_name);
        // Most rules are about single names or addresses, and a profile can have 50,000.
        if ((text.starts_with("DOMAIN") || text.starts_with("IP-CIDR")) && !text.contains('(')) return false;
        bool is_lost = false;
        for_each_condition(text, [&](std::string_view type, std::string_view value) {
            is_lost |= lacks(geo_data::file_for(type, value, whole_)) ||
                       (type == "sub-rule" && sub_rules_are_lost_) ||
                       (type == "rule-set" && lost_sets_.contains(value));
        });
        return is_lost;
    }
    bool lacks(std::string_view file) {
        if (!missing_.contains(file)) return false;
        left_out_.emplace(file);
        return true;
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
                is_ended = !replace_lost_rule(parse_rule(text_in(line)), kept);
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
        // A node on this machine is a program, which may connect directly: some only disguise the traffic to certain sites. It
        // is used if there are no others, as is a VPN's interface.
        List nodes;
        std::optional<Text> last_resort;
        for (auto const& node : list_in(whole_["proxies"])) {
            auto const server = text_in(node.untagged()["server"]);
            bool const is_local = server == "localhost" || server == "::1" || server.starts_with("127.");
            auto const name = core_name_of(node);
            if (name && !last_resort && (is_local || has_own_interface(node))) last_resort = name;
            if (name && !is_local) nodes.append(*name);
        }
        if (nodes.empty()) nodes.append("REJECT");  // the core wants a member; "exclude-type" takes it out
        Mapping group{{"name", stand_in_name},
                      {"type", "url-test"},
                      {"hidden", true},
                      {"proxies", nodes},
                      {"include-all-providers", true},
                      {"exclude-type", "direct|reject|dns|rematch"},
                      {"url", "http://www.gstatic.com/generate_204"},
                      {"interval", 300}};
        if (!last_resort && mapping_in(whole_["proxy-providers"]).empty()) last_resort = "REJECT";
        if (last_resort) group.set("empty-fallback", *last_resort);
        groups.append(std::move(group));
        config_.set("proxy-groups", groups);
        return stand_in_name;
    }

    // Names

    bool remove_lost_names(Mapping& settings, std::string_view key) {
        auto names = list_in(settings[key]);
        if (std::erase_if(names.edit(), [&](Value const& name) { return lacks_data(name); }) == 0)
            return false;
        settings.set(key, names);
        return true;
    }

    // The names, and who is asked for them if an entry is lost:
    //
    //     nameserver-policy          certain names: servers of the profile, up to the first lost entry that has asked through a
    //                                node
    //     proxy-server-nameserver    those of the nodes: servers of the profile, directly and by all entries that are left
    //     direct-nameserver          those of direct connections: servers of the profile, directly. By the answers of others, a
    //                                rule about addresses could connect a site directly, too
    //     nameserver                 all others: public servers, through the stand-in group
    Mapping without_lost_names(Mapping dns) {
        if (auto const mode = text_in(dns["fake-ip-filter-mode"]); remove_lost_names(dns, "fake-ip-filter")) {
            if (mode.empty() ||
                mode == "blacklist")  // devices in the local network are reached by their addresses
                for (auto const name : local_names)
                    dns.edit("fake-ip-filter")->edit_untagged().list()->append(name);
            else  // the list tells for which names no server is asked; without it, for none
                for (auto const key : {"fake-ip-filter", "fake-ip-filter-mode"}) dns.remove_in_order(key);
        }
        Mapping for_nodes;
        for (auto const& [name, servers] : mapping_in(dns["proxy-server-nameserver-policy"]))
            if (!lacks_data(name)) for_nodes.set(name, servers);
        replace(dns, "proxy-server-nameserver-policy", for_nodes);

        bool const has_direct = !list_in(dns["direct-nameserver"]).empty();
        auto for_local = has_direct ? dns["direct-nameserver"] : Value(direct_servers());
        Mapping left, first;
        bool is_any_lost = false, has_asked_node = false;
        for (auto const& [name, servers] : mapping_in(dns["nameserver-policy"])) {
            if (lacks_data(name)) {
                is_any_lost = true;
                has_asked_node |= std::ranges::any_of(servers_in(servers), needs_node);
                if (ascii_lower(text_in(name)).contains("private")) for_local = servers;
                continue;
            }
            left.set(name, servers);
            if (!has_asked_node || has_local_ending(ascii_lower(text_in(name)))) first.set(name, servers);
        }
        if (!lacks_data_for_second_servers(dns) && !is_any_lost) return dns;

        for (auto* policy : {&left, &first}) add_local_names(*policy, for_local);
        for (auto const key : {"fallback", "prefer-h3"}) dns.remove_in_order(key);  // few nodes carry HTTP/3
        dns.set("nameserver-policy", has_nodes_ ? first : left);
        if (!has_nodes_) return dns;
        auto const own_for_nodes = list_in(dns["proxy-server-nameserver"]);
        if (own_for_nodes.empty()) {
            dns.set("proxy-server-nameserver", direct_servers());
            dns.set("proxy-server-nameserver-policy", left);
        }
        if (!has_direct) {
            // The core uses the first answer. Some of these may know only the nodes, and others may be blocked, or meant to be
            // asked through a node by the rules.
            bool const by_rules =
                core_boolean(dns["respect-rules"]).value_or(false) && !own_for_nodes.empty();
            auto servers = by_rules ? List() : direct_servers();
            for (auto const& server : own_for_nodes) servers.append(server);
            dns.set("direct-nameserver", servers);
            dns.set("direct-nameserver-follow-policy", true);
        }
        dns.set("nameserver", List::of(fmt::format("https://1.1.1.1/dns-query#{}", stand_in()),
                                       fmt::format("https://8.8.8.8/dns-query#{}", stand_in())));
        return dns;
    }

    // But for those for which the profile has servers.
    static void add_local_names(Mapping& policy, Value const& servers) {
        std::set<std::string> names(std::begin(local_names), std::end(local_names));
        for (auto const& [key, _] : policy)
            for (auto const part : std::views::split(text_in(key), ',')) {
                auto const name = ascii_lower(trimmed({part.begin(), part.end()}));
                names.erase(name.starts_with('.') ? "+" + name : name);
            }
        if (!names.empty()) policy.set(fmt::format("{}", fmt::join(names, ",")), servers);
    }

    // They are asked for certain names, and where the answer of the first ones lies abroad.
    bool lacks_data_for_second_servers(Mapping const& dns) {
        if (list_in(dns["fallback"]).empty()) return false;
        auto const& filter = dns["fallback-filter"].untagged();
        bool const needs_addresses = core_boolean(filter["geoip"]).value_or(true);
        return (needs_addresses && lacks(geo_data::file_for("geoip", "", whole_))) |
               (!list_in(filter["geosite"]).empty() && lacks(geo_data::sites));
    }

    // Those of the profile that aren't asked through a node, or else the core's own.
    List direct_servers() const {
        List servers;
        auto const add = [&](Value const& given) {
            for (auto const& server : servers_in(given))
                if (auto const text = text_in(server);
                    !text.empty() && !text.starts_with("rcode:") && !needs_node(server))
                    servers.append(server);
        };
        add(whole_["dns"]["nameserver"]);
        // Public ones that are reached encrypted may be blocked. Those for a list such as "geosite:cn" know all names, too, and
        // those for private or single names perhaps only these.
        bool const may_be_blocked = std::ranges::all_of(servers, [](Value const& server) {
            return text_in(server).starts_with("https:") || text_in(server).starts_with("tls:");
        });
        for (auto const& [name, given] : mapping_in(whole_["dns"]["nameserver-policy"]))
            if (auto const list = ascii_lower(text_in(name));
                may_be_blocked && list.starts_with("geosite:") && list != "geosite:private")
                add(given);
        return servers.empty() ? List::of("https://doh.pub/dns-query", "tls://223.5.5.5:853") : servers;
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
