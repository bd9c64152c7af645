#include "brask-tolmo-config-render/missing_geo_data.h"

#include <utility>

#include "base/ascii_lower.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/missing_geo_names.h"
#include "brask-tolmo-config-render/rule.h"
#include "brask-tolmo-config-render/targets.h"
#include "data/content.h"

namespace tolmo {

namespace {

constexpr std::string_view stand_in_name = "Until the geo data are there";

// Names that aren't public. The data call them "private".
constexpr std::string_view is_local_name = R"(DOMAIN-REGEX,(^[^.]+|\.(lan|local|home\.arpa|internal))$)";
constexpr std::string_view has_no_address =
    "(NOT,((IP-CIDR,0.0.0.0/0,no-resolve))),(NOT,((IP-CIDR6,::/0,no-resolve)))";

class GeoDataRemoval {
public:
    GeoDataRemoval(Mapping& config, std::set<std::string_view> const& missing)
        : config_(config), missing_(missing) {}

    std::set<std::string> run(ListsWithoutGeoData const& lists) {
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
        auto const lacks_data = std::bind_front(&GeoDataRemoval::lacks_data, this);
        std::function<std::string_view()> through_nodes;
        if (has_nodes_) through_nodes = std::bind_front(&GeoDataRemoval::stand_in, this);
        auto const dns = without_lost_names(mapping_in(whole_["dns"]), lacks_data, through_nodes);
        auto sniffer = mapping_in(whole_["sniffer"]);
        for (auto const key : {"force-domain", "skip-domain", "skip-src-address", "skip-dst-address"})
            remove_lost_names(sniffer, key, lacks_data);

        auto const rules = without_lost_rules(list_in(whole_["rules"]));
        if (left_out_.empty()) return {};
        replace(config_, "rule-providers", sets);
        replace(config_, "sub-rules", sub_rules);
        replace(config_, "rules", rules);
        replace(config_, "dns", dns);
        replace(config_, "sniffer", sniffer);
        return std::move(left_out_);
    }

private:
    static void replace(Mapping& settings, std::string_view key, Value value) {
        if (settings.contains(key)) settings.set(key, std::move(value));
    }

    // A rule, by any of its conditions, or a name in the settings: "geosite:cn". Notes each missing file that it meets.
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

    Mapping& config_;
    Mapping const whole_ = config_;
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
                                            : GeoDataRemoval(config, missing).run(lists);
}

}  // namespace tolmo
