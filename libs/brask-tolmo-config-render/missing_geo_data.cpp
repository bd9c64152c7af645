#include "brask-tolmo-config-render/missing_geo_data.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "base/ascii_lower.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/keys.h"
#include "brask-tolmo-config-render/proxies.h"
#include "brask-tolmo-config-render/rule.h"
#include "data/core_boolean.h"

namespace tolmo {

namespace {

constexpr int most_levels = 100;  // of conditions or groups in each other: each takes some of the stack

std::vector<std::string_view> in_parentheses(std::string_view text) {
    std::vector<std::string_view> parts;
    for (std::size_t i = 0, begin = 0, depth = 0; i < text.size(); ++i) {
        if (text[i] == '(' && ++depth == 1) begin = i + 1;
        if (text[i] == ')' && depth > 0 && --depth == 0) parts.push_back(text.substr(begin, i - begin));
    }
    return parts;
}

// Those in "((DOMAIN,a),(AND,((…),(…))))". The core also takes them without the outer parentheses.
std::vector<std::string_view> conditions_in(std::string_view payload) {
    auto parts = in_parentheses(payload);
    bool const has_outer = parts.size() == 1 && parts.front().size() + 2 == payload.size();
    return has_outer ? in_parentheses(parts.front()) : parts;
}

Mapping* mapping_in(Mapping& parent, std::string_view key) {
    return parent[key].untagged().mapping() ? parent.edit(key)->edit_untagged().mapping() : nullptr;
}
List* list_in(Mapping& parent, std::string_view key) {
    return parent[key].untagged().list() ? parent.edit(key)->edit_untagged().list() : nullptr;
}

class GeoDataRemoval {
public:
    GeoDataRemoval(Mapping& config, std::set<std::string_view> const& missing, ChosenNode const& chosen_node)
        : config_(config), missing_(missing), chosen_node_(chosen_node) {}

    std::set<std::string> run() {
        if (auto* providers = mapping_in(config_, "rule-providers"))
            for (auto [name, provider] : providers->edit()) shorten_rule_set(name, provider);
        shorten_rules();
        if (auto* dns = mapping_in(config_, "dns")) shorten_dns(*dns);
        if (auto* sniffer = mapping_in(config_, "sniffer"))
            for (auto const key : {"force-domain", "skip-domain", "skip-src-address", "skip-dst-address"})
                remove_names(*sniffer, key);
        return std::move(left_out_);
    }

private:
    bool lacks(std::string_view file) {
        if (!missing_.contains(file)) return false;
        left_out_.emplace(file);
        return true;
    }
    bool lacks_addresses() {
        return lacks(core_boolean(config_["geodata-mode"]).value_or(false) ? geo_data::addresses_as_list
                                                                           : geo_data::addresses);
    }
    bool lacks_data_for(Rule const& rule) {
        if (rule.type == "GEOSITE") return lacks(geo_data::sites);
        if (rule.type == "GEOIP" || rule.type == "SRC-GEOIP")
            return ascii_lower(rule.payload) != "lan" && lacks_addresses();
        return (rule.type == "IP-ASN" || rule.type == "SRC-IP-ASN") && lacks(geo_data::networks);
    }

    // Rules

    // The condition without what needs missing data: one that fewer connections meet or, if it is `wider`, more of them.
    // None if that leaves no connection, or all. Sets `is_shorter_` if anything is left out.
    std::optional<std::string> shortened(std::string_view condition, bool wider, int level = 0) {
        auto const rule = parse_rule(condition, false);
        bool const is_unknown = level > most_levels || lacks_data_for(rule);
        bool const is_short_set = rule.type == "RULE-SET" && short_sets_.contains(rule.payload);
        is_shorter_ |= is_unknown || is_short_set;
        if (is_unknown || (is_short_set && wider)) return std::nullopt;

        bool const is_and = rule.type == "AND", is_not = rule.type == "NOT", is_sub = rule.type == "SUB-RULE";
        if (!is_and && !is_not && !is_sub && rule.type != "OR") return std::string(condition);
        auto const payload = is_sub ? fmt::format("({})", rule.payload) : rule.payload;
        auto const parts = conditions_in(payload);
        if (parts.empty()) return std::string(condition);  // then the core looks at nothing in it
        std::string kept;
        for (auto const part : parts) {
            auto const rest = shortened(part, is_not ? !wider : wider, level + 1);
            // An unknown part decides an AND that must not be met too often, and an OR that must be met often enough.
            if (!rest && (is_not || is_and != wider)) return std::nullopt;
            if (rest) kept += fmt::format("{}({})", kept.empty() ? "" : ",", *rest);
        }
        if (kept.empty()) return std::nullopt;
        return is_sub ? fmt::format("{},{}", rule.type, kept) : fmt::format("{},({})", rule.type, kept);
    }

    void shorten_rule_set(Value const& name, Value& provider) {
        auto* const keys = provider.edit_untagged().mapping();
        auto* const payload = keys ? list_in(*keys, "payload") : nullptr;
        if (!payload || !name.text()) return;
        is_shorter_ = false;
        List kept;
        for (auto const& condition : *payload) {
            auto const* text = condition.untagged().text();
            auto const rest = text ? shortened(*text, false) : std::nullopt;
            if (!text || rest) kept.append(rest ? Value(*rest) : condition);
        }
        if (!is_shorter_) return;
        *payload = std::move(kept);
        short_sets_.insert(name.text()->str());
    }

    // The lists lead into each other, so a lost rule of one counts in the others too.
    void shorten_rules() {
        auto const whole = config_["sub-rules"];
        auto const shorten_sub_rules = [&] {
            if (auto* lists = mapping_in(config_, "sub-rules"))
                for (auto [_, rules] : lists->edit())
                    if (auto* list = rules.edit_untagged().list()) shorten_list(*list);
        };
        shorten_sub_rules();
        node_lost_in_sub_rules_ = std::exchange(lost_node_, "");
        if (auto* rules = list_in(config_, "rules")) shorten_list(*rules);
        if (lost_node_.empty() || whole.is_null()) return;
        config_.set("sub-rules", whole);
        shorten_sub_rules();
    }

    void shorten_list(List& rules) {
        List kept;
        for (auto const& line : rules) {
            if (auto const* text = line.untagged().text())
                shorten_rule(*text, kept);
            else
                kept.append(line);
        }
        rules = std::move(kept);
    }

    void shorten_rule(Text const& line, List& kept) {
        auto rule = parse_rule(line, true);
        bool const is_sub_rule = rule.type == "SUB-RULE";
        is_shorter_ = false;
        auto const condition = shortened(rule.condition(), false);
        if (is_shorter_) remember_lost_node(node_behind(rule));
        if (is_sub_rule && lost_node_.empty()) lost_node_ = node_lost_in_sub_rules_;
        if (!condition) return;
        if (is_shorter_) rule.payload = parse_rule(*condition, false).payload;

        if (lost_node_.empty() || is_sub_rule || rule.target == lost_node_ || !may_be_direct(rule.target))
            return kept.append(is_shorter_ ? Value(rule.text()) : Value(line));
        kept.append(rule.type == "MATCH"
                        ? fmt::format("GEOIP,LAN,{},no-resolve", rule.target)
                        : fmt::format("AND,(({}),(GEOIP,LAN)),{}", rule.condition(), rule.target));
        rule.target = lost_node_;
        kept.append(rule.text());
    }

    // Where connections go

    enum class Route : std::uint8_t { direct, either, node, refused };

    bool may_be_direct(std::string_view target) {
        auto const route = route_of(target);
        return route == Route::direct || route == Route::either;
    }
    bool may_use_node(std::string_view target) {
        auto const route = route_of(target);
        return route == Route::node || route == Route::either;
    }

    // One that always is a node is safer than a group that may also connect directly.
    void remember_lost_node(std::string target) {
        if (target.empty()) return;
        if (lost_node_.empty() || (may_be_direct(lost_node_) && !may_be_direct(target)))
            lost_node_ = std::move(target);
    }

    Route route_of(std::string_view target) {
        auto const known = routes_.find(target);
        if (known != routes_.end()) return known->second;
        if (open_groups_ == most_levels) return Route::either;
        // For a group that leads back to itself, which the core refuses.
        routes_.emplace(target, Route::refused);
        ++open_groups_;
        auto const route = find_route(target);
        --open_groups_;
        return routes_.find(target)->second = route;
    }

    static Route either_of(Route one, Route other) {
        if (one == Route::refused || one == other) return other;
        return other == Route::refused ? one : Route::either;
    }

    // What a group gets from providers, or from among all proxies, isn't in its list.
    Route find_route(std::string_view target) {
        if (target == "DIRECT" || target == "COMPATIBLE") return Route::direct;
        if (std::ranges::count(builtin_targets, target)) return Route::refused;
        if (targets_.empty()) {
            for (auto const key : {"proxies", "proxy-groups"})
                if (auto const* items = config_[key].untagged().list())
                    for (auto const& item : *items)
                        if (auto const name = core_name(item.untagged()["name"].untagged()))
                            targets_.insert_or_assign(name->str(), item.untagged());
        }
        auto const found = targets_.find(target);
        if (found == targets_.end())
            return target == "GLOBAL" ? route_of(chosen_node_(target).value_or("DIRECT")) : Route::node;
        auto const& type = found->second["type"].untagged();
        if (type == "direct") return Route::direct;
        auto const members = names_in(found->second["proxies"]);
        if (members.empty()) return Route::node;  // itself, or of a provider
        bool const has_others = has_unnamed_members(found->second);
        if (type == "select") {
            auto const is_member = [&](std::optional<Text> const& name) {
                return name && std::ranges::count(members, *name) > 0;
            };
            auto const chosen = chosen_node_(target);
            if (is_member(chosen)) return route_of(*chosen);
            if (chosen && has_others) return Route::either;
            auto const preset = core_name(found->second["default-selected"].untagged());
            return route_of(is_member(preset) ? *preset : members.front());
        }
        auto route = has_others ? Route::node : Route::refused;
        for (auto const& member : members) route = either_of(route, route_of(member));
        return route;
    }

    static std::vector<Text> names_in(Value const& list) {
        std::vector<Text> names;
        if (auto const* items = list.untagged().list())
            for (auto const& item : *items)
                if (auto name = core_name(item.untagged())) names.push_back(*std::move(name));
        return names;
    }

    // The target if that is a node or leads to one. Of a sub-rule, the first such target in its list.
    std::string node_behind(Rule const& rule, int depth = 0) {
        if (rule.type != "SUB-RULE") return may_use_node(rule.target) ? rule.target : "";
        auto const* rules = config_["sub-rules"].untagged()[rule.target].untagged().list();
        if (!rules || depth > 16) return "";
        for (auto const& line : *rules)
            if (auto const* text = line.untagged().text())
                if (auto node = node_behind(parse_rule(*text, true), depth + 1); !node.empty()) return node;
        return "";
    }

    // Settings

    // "geosite:cn", "geoip:cn" or "a.example,geosite:cn"
    bool lacks_data_for_name(Value const& name) {
        auto const* text = name.untagged().text();
        auto const lower = text ? ascii_lower(*text) : "";
        return (lower.contains("geosite:") && lacks(geo_data::sites)) ||
               (lower.contains("geoip:") && lacks_addresses());
    }

    bool remove_names(Mapping& settings, std::string_view key) {
        auto const* names = settings[key].untagged().list();
        auto const is_lost = [&](Value const& name) { return lacks_data_for_name(name); };
        return names && std::ranges::any_of(*names, is_lost) &&
               std::erase_if(list_in(settings, key)->edit(), is_lost) > 0;
    }

    // "https://dns.example/dns-query#Node&h3=true"
    bool are_asked_through_node(Value const& servers) {
        auto const uses_node = [&](Value const& server) {
            auto const* text = server.untagged().text();
            auto const mark = text ? text->view().find('#') : std::string_view::npos;
            if (mark == std::string_view::npos) return false;
            auto const name = text->view().substr(mark + 1);
            return !name.substr(0, name.find('&')).contains('=') &&
                   may_use_node(name.substr(0, name.find('&')));
        };
        auto const* list = servers.untagged().list();
        return list ? std::ranges::any_of(*list, uses_node) : uses_node(servers);
    }

    void shorten_dns(Mapping& dns) {
        // Names that a node should have resolved must not be asked for directly.
        Value servers;
        for (auto const key : {"nameserver-policy", "proxy-server-nameserver-policy"}) {
            auto* const policy = mapping_in(dns, key);
            for (auto const& [name, asked] : policy ? Mapping(*policy) : Mapping()) {
                if (!lacks_data_for_name(name)) continue;
                if (servers.is_null() && are_asked_through_node(asked)) servers = asked;
                policy->remove_in_order(name);
            }
        }
        if (!servers.is_null()) {
            if (auto const* own = dns["proxy-server-nameserver"].untagged().list(); !own || own->empty())
                dns.set("proxy-server-nameserver", dns["nameserver"]);
            dns.set("nameserver", servers.untagged().list() ? servers : List::of(servers));
        }
        // Any other mode than the usual one names those that get fake addresses.
        auto const* const fake_ip_rules = dns["fake-ip-filter"].untagged().list();
        bool const lacks_rules = fake_ip_rules && std::ranges::any_of(*fake_ip_rules, [&](Value const& rule) {
                                     auto const* text = rule.untagged().text();
                                     return text && lacks_data_for(parse_rule(*text, true));
                                 });
        auto const mode = dns["fake-ip-filter-mode"].untagged();
        if ((remove_names(dns, "fake-ip-filter") || lacks_rules) && !mode.is_null() && mode != "blacklist") {
            dns.set("fake-ip-filter-mode", "blacklist");
            dns.set("fake-ip-filter", List());
        }
        shorten_fallback(dns);
    }

    // The second servers are asked where the answer of the first ones lies abroad.
    void shorten_fallback(Mapping& dns) {
        auto const* const fallback = dns["fallback"].untagged().list();
        if (!fallback || fallback->empty()) return;
        auto const& given = dns["fallback-filter"].untagged();
        auto filter = given.mapping() ? *given.mapping() : Mapping();
        auto const* const sites = filter["geosite"].untagged().list();
        if (core_boolean(filter["geoip"]).value_or(true) && lacks_addresses()) filter.set("geoip", false);
        if (sites && !sites->empty() && lacks(geo_data::sites)) filter.remove("geosite");
        if (given != Value(filter) && !filter.empty()) dns.set("fallback-filter", filter);
    }

    Mapping& config_;
    std::set<std::string_view> const& missing_;
    ChosenNode const& chosen_node_;
    std::set<std::string> left_out_;
    std::set<std::string, std::less<>> short_sets_;  // the rule sets that have lost something
    bool is_shorter_ = false;
    std::map<std::string, Value, std::less<>> targets_;  // proxies and groups
    std::map<std::string, Route, std::less<>> routes_;
    int open_groups_ = 0;    // whose routes are being looked for, one for the other
    std::string lost_node_;  // of the first lost rule that uses one
    std::string node_lost_in_sub_rules_;
};

}  // namespace

std::set<std::string> leave_out_geo_data(Mapping& config, std::set<std::string_view> const& missing,
                                         ChosenNode const& chosen_node) {
    if (missing.empty()) return {};
    auto shorter = config;
    auto left_out = GeoDataRemoval(shorter, missing, chosen_node).run();
    if (!left_out.empty()) config = std::move(shorter);
    return left_out;
}

}  // namespace tolmo
