#include "brask-tolmo-config-render/missing_geo_names.h"

#include <algorithm>
#include <ranges>
#include <set>

#include "base/ascii_lower.h"
#include "base/white_space.h"
#include "data/content.h"
#include "data/core_boolean.h"
#include "platform/address.h"

namespace tolmo {

namespace {

// They aren't public. The data call them "private".
constexpr std::string_view local_names[] = {"*", "+.home.arpa", "+.internal", "+.lan", "+.local"};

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

enum class NamesOf : std::uint8_t { Nodes, Sites };

// Those of the profile that aren't asked through a node, or else the core's own.
List direct_servers(Mapping const& dns, NamesOf names) {
    List servers;
    auto const add = [&](Value const& given) {
        for (auto const& server : servers_in(given))
            if (auto const text = text_in(server);
                !text.empty() && !text.starts_with("rcode:") && !needs_node(server))
                servers.append(server);
    };
    add(dns["nameserver"]);
    // Those for a list such as "geosite:cn" know all names, too, but those for private or single names perhaps only these. They
    // may give wrong addresses for the nodes, and for sites, the others may be blocked if they are reached encrypted.
    auto const is_encrypted = [](Value const& server) {
        return text_in(server).starts_with("https:") || text_in(server).starts_with("tls:");
    };
    bool const are_needed =
        servers.empty() || (names == NamesOf::Sites && std::ranges::all_of(servers, is_encrypted));
    for (auto const& [name, given] : mapping_in(dns["nameserver-policy"]))
        if (auto const list = ascii_lower(text_in(name));
            are_needed && list.starts_with("geosite:") && list != "geosite:private")
            add(given);
    return servers.empty() ? List::of("https://doh.pub/dns-query", "tls://223.5.5.5:853") : servers;
}

// But for those for which the profile has servers.
void add_local_names(Mapping& policy, Value const& servers) {
    std::set<std::string> names(std::begin(local_names), std::end(local_names));
    for (auto const& [key, _] : policy)
        for (auto const part : std::views::split(text_in(key), ',')) {
            auto const name = ascii_lower(trimmed({part.begin(), part.end()}));
            names.erase(name.starts_with('.') ? "+" + name : name);
        }
    if (!names.empty()) policy.set(fmt::format("{}", fmt::join(names, ",")), servers);
}

// For these names, the core gives programs the true addresses, by which devices in the local network are reached.
void remove_lost_filter(Mapping& dns, LacksData const& lacks_data) {
    if (!remove_lost_names(dns, "fake-ip-filter", lacks_data)) return;
    auto const mode = text_in(dns["fake-ip-filter-mode"]);
    if (mode.empty() || mode == "blacklist")
        for (auto const name : local_names) dns.edit("fake-ip-filter")->edit_untagged().list()->append(name);
    else  // it does so for all others. Without the list, for none
        for (auto const key : {"fake-ip-filter", "fake-ip-filter-mode"}) dns.remove_in_order(key);
}

// The second servers are asked for certain names, and where the answer of the first ones lies abroad.
bool lacks_data_for_second_servers(Mapping const& dns, LacksData const& lacks_data) {
    if (list_in(dns["fallback"]).empty()) return false;
    auto const& filter = dns["fallback-filter"].untagged();
    return (core_boolean(filter["geoip"]).value_or(true) && lacks_data("geoip:cn")) |
           (!list_in(filter["geosite"]).empty() && lacks_data("geosite:cn"));
}

}  // namespace

bool remove_lost_names(Mapping& settings, std::string_view key, LacksData const& lacks_data) {
    auto names = list_in(settings[key]);
    if (std::erase_if(names.edit(), lacks_data) == 0) return false;
    settings.set(key, names);
    return true;
}

Mapping without_lost_names(Mapping dns, LacksData const& lacks_data,
                           std::function<std::string_view()> const& stand_in) {
    remove_lost_filter(dns, lacks_data);
    Mapping for_nodes;
    for (auto const& [name, servers] : mapping_in(dns["proxy-server-nameserver-policy"]))
        if (!lacks_data(name)) for_nodes.set(name, servers);
    if (dns.contains("proxy-server-nameserver-policy")) dns.set("proxy-server-nameserver-policy", for_nodes);

    auto const own_for_nodes = list_in(dns["proxy-server-nameserver"]);
    auto const own_for_direct = list_in(dns["direct-nameserver"]);
    auto const for_nodes_of_profile = direct_servers(dns, NamesOf::Nodes);
    auto const direct = direct_servers(dns, NamesOf::Sites);
    Value for_local = own_for_direct.empty() ? direct : own_for_direct;
    Mapping left, first;
    bool is_any_lost = false, has_asked_node = false;
    for (auto const& [name, servers] : mapping_in(dns["nameserver-policy"])) {
        auto const names = ascii_lower(text_in(name));
        if (lacks_data(name)) {
            is_any_lost = true;
            has_asked_node |= std::ranges::any_of(servers_in(servers), needs_node);
            if (names.contains("private")) for_local = servers;
            continue;
        }
        left.set(name, servers);
        if (!has_asked_node || has_local_ending(names)) first.set(name, servers);
    }
    if (!lacks_data_for_second_servers(dns, lacks_data) && !is_any_lost) return dns;

    for (auto* policy : {&left, &first}) add_local_names(*policy, for_local);
    for (auto const key : {"fallback", "prefer-h3"}) dns.remove_in_order(key);  // few nodes carry HTTP/3
    dns.set("nameserver-policy", stand_in ? first : left);
    if (!stand_in) return dns;
    if (own_for_nodes.empty()) {
        dns.set("proxy-server-nameserver", for_nodes_of_profile);
        dns.set("proxy-server-nameserver-policy", left);
    }
    if (own_for_direct.empty()) {
        // The core uses the first answer. Some of these may know only the nodes, and others may be blocked, or meant to be asked
        // through a node by the rules.
        bool const by_rules = core_boolean(dns["respect-rules"]).value_or(false) && !own_for_nodes.empty();
        auto servers = by_rules ? List() : direct;
        for (auto const& server : own_for_nodes) servers.append(server);
        dns.set("direct-nameserver", servers);
        dns.set("direct-nameserver-follow-policy", true);
    }
    dns.set("nameserver", List::of(fmt::format("https://1.1.1.1/dns-query#{}", stand_in()),
                                   fmt::format("https://8.8.8.8/dns-query#{}", stand_in())));
    return dns;
}

}  // namespace tolmo
