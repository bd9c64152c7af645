#include "brask-tolmo-config-render/missing_geo_data.h"

#include <algorithm>
#include <ranges>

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

// Names that aren't public, as long as they lead into the own network. The data call both "private".
constexpr std::string_view local_names = "*,+.lan,+.local,+.home.arpa,+.internal";
constexpr std::string_view rule_for_local_names =
    "AND,((OR,((DOMAIN-REGEX,^[^.]+$),(DOMAIN-SUFFIX,lan),(DOMAIN-SUFFIX,local),(DOMAIN-SUFFIX,home.arpa),"
    "(DOMAIN-SUFFIX,internal))),(GEOIP,LAN)),DIRECT";

List servers_in(Value const& servers) {
    return servers.untagged().list() ? *servers.untagged().list() : List::of(servers);
}
// A set's name as lacks_data() finds it in a rule: up to a parenthesis.
std::string_view name_in_rules(std::string_view set) {
    return trimmed(set.substr(0, set.find_first_of("()")));
}
bool is_in_own_network(Value const& server) {
    auto const address = IpAddress::parse(text_in(server));
    return address && is_local_address(*address);
}

class GeoDataRemoval {
public:
    GeoDataRemoval(Mapping const& config, std::set<std::string_view> const& missing)
        : config_(config), whole_(config), missing_(missing) {}

    std::set<std::string> run(Mapping& config, ListsWithoutGeoData const& lists) {
        for (auto const& [name, files] : lists) {
            lost_sets_[name_in_rules(name)] = downloaded_sets_[name] = true;
            left_out_.insert(files.begin(), files.end());
        }
        auto sets = mapping_in(whole_["rule-providers"]);
        for (auto [name, set] : sets.edit())
            if (any_lacks_data(set["payload"])) {
                lost_sets_[name_in_rules(core_key_name(name.untagged()).value_or(""))] = true;
                set.edit_untagged().mapping()->set("payload", List());
            }
        auto sub_rules = mapping_in(whole_["sub-rules"]);
        for (auto const& [_, rules] : sub_rules) sub_rules_are_lost_ |= any_lacks_data(rules);
        for (auto [_, rules] : sub_rules.edit()) rules = without_lost_rules(list_in(rules));

        replace("rule-providers", sets);
        replace("sub-rules", sub_rules);
        replace("rules", without_lost_rules(list_in(whole_["rules"])));
        replace("dns", without_lost_names(mapping_in(whole_["dns"])));
        auto sniffer = mapping_in(whole_["sniffer"]);
        for (auto const key : {"force-domain", "skip-domain", "skip-src-address", "skip-dst-address"})
            remove_lost_names(sniffer, key);
        replace("sniffer", sniffer);
        if (!left_out_.empty()) config = config_;
        return std::move(left_out_);
    }

private:
    void replace(std::string_view key, Value value) {
        if (config_.contains(key)) config_.set(key, std::move(value));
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
        return type == "rule-set" && lost_sets_.contains(payload);
    }

    // Looks at each condition of a rule, however deep it lies in others: "AND,((NETWORK,udp),(GEOSITE,cn)),DIRECT".
    bool lacks_data(Value const& line) {
        // Most rules are about names, and a profile can have 50,000.
        if (text_in(line).starts_with("DOMAIN") && !text_in(line).contains('(')) return false;
        bool lacks_any = false;
        for (auto rest = text_in(line);;) {
            auto const take_part = [&] {
                auto const part = rest.substr(0, rest.find_first_of("(),"));
                rest.remove_prefix(part.size());
                return trimmed(part);
            };
            auto const type = ascii_lower(take_part());
            if (rest.starts_with(',')) {
                rest.remove_prefix(1);
                lacks_any |= lacks_data_for(type, take_part());
            }
            auto const next = rest.find('(');
            if (next == rest.npos) return lacks_any;
            rest.remove_prefix(next + 1);
        }
    }
    // Looks at all of them, to find each file that is needed.
    bool any_lacks_data(Value const& rules) {
        return std::ranges::count_if(list_in(rules), [&](Value const& line) { return lacks_data(line); }) > 0;
    }

    // "geosite:cn", "geoip:cn", "a.example,geosite:cn" or "rule-set:a,b"
    bool lacks_data_for_name(Value const& name) {
        auto const text = text_in(name);
        auto const lower = ascii_lower(text);
        auto const is_lost = [&](auto part) {
            return lost_sets_.contains(name_in_rules(std::string_view(part)));
        };
        return (lower.contains("geosite:") && lacks(geo_data::sites)) ||
               (lower.contains("geoip:") && lacks_addresses()) ||
               (lower.starts_with("rule-set:") &&
                std::ranges::any_of(std::views::split(text.substr(9), ','), is_lost));
    }

    // Rules

    // From the first lost rule on that may lead to a node, only local addresses are reached directly, and all else through
    // a node.
    List without_lost_rules(List const& rules) {
        if (!any_lacks_data(rules) && !sub_rules_are_lost_) return rules;
        List kept;
        for (auto const& line : rules) {
            bool const lacks_lists =
                sub_rules_are_lost_ && ascii_lower(trimmed(text_in(line))).starts_with("sub-rule");
            if (!lacks_lists && !lacks_data(line)) {
                kept.append(line);
                continue;
            }
            auto const rule = parse_rule(text_in(line), true);
            bool const is_sub_rule = rule.type == "SUB-RULE";  // which may lead anywhere
            // Such a rule has the addresses of all names looked up, and those behind it rely on that.
            bool const looks_up = (rule.type == "GEOIP" || rule.type == "IP-ASN") && rule.options.empty();
            if (looks_up || !rule.target.starts_with("REJECT")) {
                kept.append(looks_up ? "GEOIP,LAN,DIRECT" : "GEOIP,LAN,DIRECT,no-resolve");
                kept.append(rule_for_local_names);
            }
            if (!has_nodes(whole_) || (!is_sub_rule && !targets().leads_to_node(rule.target))) {
                // In a downloaded list, the core still finds what needs no data.
                if (rule.type == "RULE-SET" && downloaded_sets_.contains(rule.payload)) kept.append(line);
                continue;
            }
            if (!is_sub_rule && lost_target_.empty()) lost_target_ = rule.target;
            kept.append(fmt::format("MATCH,{}", stand_in()));
            // For UDP, if the node carries none: the core would connect it directly.
            kept.append("MATCH,REJECT");
            return kept;
        }
        return kept;
    }

    Targets const& targets() {
        if (!targets_) targets_.emplace(whole_);
        return *targets_;
    }

    // The name of a group that has all nodes, and the groups that always use one.
    std::string const& stand_in() {
        if (!stand_in_.empty()) return stand_in_;
        stand_in_ = stand_in_name;
        while (targets().is_taken(stand_in_) || mapping_in(whole_["proxy-providers"]).contains(stand_in_))
            stand_in_ += '\'';
        auto groups = list_in(whole_["proxy-groups"]);
        List members;  // the first one is used if the user has chosen nothing
        if (targets().always_uses_node(lost_target_)) members.append(lost_target_);
        for (auto const& group : groups)
            if (auto const name = core_name(group.untagged()["name"].untagged());
                name && *name != lost_target_ && targets().always_uses_node(*name))
                members.append(*name);
        groups.append(Mapping{{"name", stand_in_},
                              {"type", "select"},
                              {"hidden", true},
                              {"proxies", members},
                              {"include-all", true},
                              {"exclude-type", "direct|reject|dns|rematch"}});
        config_.set("proxy-groups", groups);
        return stand_in_;
    }

    // Names

    bool remove_lost_names(Mapping& settings, std::string_view key) {
        auto names = list_in(settings[key]);
        if (std::erase_if(names.edit(), [&](Value const& name) { return lacks_data_for_name(name); }) == 0)
            return false;
        settings.set(key, names);
        return true;
    }

    Mapping without_lost_names(Mapping dns) {
        bool is_lost = false;
        for (auto const key : {"proxy-server-nameserver-policy", "nameserver-policy"}) {
            Mapping kept;
            for (auto const& [name, servers] : mapping_in(dns[key])) {
                auto const list = ascii_lower(text_in(name));
                bool const is_kept = !lacks_data_for_name(name);
                if (is_kept || list.contains("private")) kept.set(is_kept ? name : local_names, servers);
                is_lost |= !is_kept && list != "geosite:private";
            }
            if (dns.contains(key)) dns.set(key, kept);
        }
        // The second servers are asked for certain names, and where the answer of the first ones lies abroad.
        if (auto const filter = mapping_in(dns["fallback-filter"]); !list_in(dns["fallback"]).empty()) {
            is_lost |= core_boolean(filter["geoip"]).value_or(true) && lacks_addresses();
            is_lost |= !list_in(filter["geosite"]).empty() && lacks(geo_data::sites);
        }
        if (is_lost) dns.remove_in_order("fallback");
        if (is_lost && has_nodes(whole_)) ask_through_node(dns);

        // Any other mode than the usual one names those that get fake addresses.
        auto const mode = dns["fake-ip-filter-mode"].untagged();
        if ((any_lacks_data(dns["fake-ip-filter"]) | remove_lost_names(dns, "fake-ip-filter")) &&
            !mode.is_null() && mode != "blacklist") {
            dns.set("fake-ip-filter-mode", "blacklist");
            dns.set("fake-ip-filter", List());
        }
        return dns;
    }

    // A lost entry may have asked its servers through a node. So all names are asked for there, but those in the own network.
    // Nodes and direct connections keep their servers.
    void ask_through_node(Mapping& dns) {
        auto const servers = dns["nameserver"], policy = dns["nameserver-policy"];
        if (dns["proxy-server-nameserver"].is_null()) {
            dns.set("proxy-server-nameserver", servers);
            dns.set("proxy-server-nameserver-policy", policy);
        }
        if (dns["direct-nameserver"].is_null()) {
            dns.set("direct-nameserver", servers);
            dns.set("direct-nameserver-follow-policy", true);
        }
        Mapping own_network{{local_names, servers}};
        for (auto const& [name, asked] : mapping_in(policy))
            if (name == local_names || std::ranges::all_of(servers_in(asked), is_in_own_network))
                own_network.set(name, asked);
        dns.set("nameserver-policy", own_network);
        dns.set("nameserver", List::of(fmt::format("https://1.1.1.1/dns-query#{}", stand_in()),
                                       fmt::format("https://8.8.8.8/dns-query#{}", stand_in())));
    }

    Mapping config_;
    Mapping const whole_;
    std::set<std::string_view> const& missing_;
    std::set<std::string> left_out_;
    NameMap<bool> lost_sets_, downloaded_sets_;
    bool sub_rules_are_lost_ = false;
    std::optional<Targets> targets_;
    std::string lost_target_;  // of the first lost rule that may lead to a node
    std::string stand_in_;
};

}  // namespace

bool is_stand_in_group(std::string_view name) { return name.starts_with(stand_in_name); }

std::set<std::string> leave_out_geo_data(Mapping& config, std::set<std::string_view> const& missing,
                                         ListsWithoutGeoData const& lists) {
    return missing.empty() ? std::set<std::string>() : GeoDataRemoval(config, missing).run(config, lists);
}

}  // namespace tolmo
