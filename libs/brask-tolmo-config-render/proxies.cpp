/*
 * Adjusts the proxies, providers, groups and tunnels of a configuration in place, and weighs what
 * its groups list. Several of the edits first look through the values read-only and call edit()
 * once something matches, so that unchanged lists stay shared. Pruning first collects the defined
 * names into a set, then drops the references that aren't in it. Names of proxies and groups pass
 * through core_name(), so a node named with the number 2024 is found by the text '2024'. A group's
 * first member must be read before the group is pruned, because keep_lost_default() compares it
 * with what is left.
 */
#include "brask-tolmo-config-render/proxies.h"

#include <algorithm>
#include <variant>

#include "base/ascii_lower.h"
#include "brask-tolmo-config-render/config_keys.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/keys.h"
#include "brask-tolmo-logging/log.h"
#include "data/content.h"
#include "data/name_map.h"

namespace tolmo {

namespace {

// A set: `names[name]` adds one. Texts, not views: the nodes that hold them change while the names are still
// needed.
using Names = NameMap<std::monostate>;

// The caller dereferences the text under "alpn" without another check, so this must look at it in
// the same way, without untagging. A list or a missing key gives null and is left alone.
bool needs_alpn_list(Value const& proxy) {
    auto const& inside = proxy.untagged();
    auto* type = inside["type"].untagged().text();
    return type && *type == "hysteria" && inside["alpn"].text();
}

// Only the key decides: a provider whose value is no mapping still counts as defined. Keys for
// which there is no core name are skipped.
Names provider_names(Mapping const& config) {
    Names names;
    if (auto* providers = config["proxy-providers"].untagged().mapping())
        for (auto const& [key, provider] : *providers)
            if (auto const name = core_key_name(key.untagged())) names[*name];
    return names;
}

// Valid group members: proxies, other groups and the core's built-in targets.
Names target_names(Mapping const& config) {
    Names names;
    for (auto name : builtin_targets) names[name];
    auto add = [&](Value const& value) {
        if (auto const name = core_name(value.untagged())) names[*name];
    };
    if (auto* proxies = config["proxies"].untagged().list())
        for (auto const& item : *proxies) {
            // An entry that is plain text is its own name: `[a, {name: b}]` gives a and b.
            auto const& proxy = item.untagged();
            add(proxy.text() ? proxy : proxy["name"]);
        }
    if (auto* groups = config["proxy-groups"].untagged().list())
        for (auto const& group : *groups) add(group.untagged()["name"]);
    return names;
}

// Removes the matching members. If there are none, the list stays shared and is not copied.
template <class Predicate>
void prune(Mapping& group, std::string_view key, Predicate matches) {
    // A single text such as `use: p` is no list and stays as it is.
    auto* members = group[key].list();
    if (members && std::ranges::any_of(*members, matches))
        std::erase_if(group.edit(key)->list()->edit(), matches);
}

// Those for which the core sets "udp" in links, and tunnels for whole packets. Of the others that have the key, a SOCKS
// server often carries no UDP, and with an early Snell the core would refuse the whole configuration.
constexpr std::string_view udp_types[] = {"ss",     "ssr",   "vmess",     "vless",  "trojan",
                                          "anytls", "mieru", "wireguard", "masque", "tailscale"};

// A key with an empty value, `udp: `, counts as missing. Any other value stays, even the text
// 'no'. An entry that is no mapping has no type and so never matches, which lets the caller
// dereference mapping().
bool lacks_udp(Value const& proxy) {
    auto const& node = proxy.untagged();
    auto const* type = node["type"].untagged().text();
    return type && std::ranges::count(udp_types, type->view()) > 0 && node["udp"].untagged().is_null();
}

void set_missing_udp(Mapping& config, std::string_view key) {
    auto const* nodes = config[key].untagged().list();
    if (!nodes || std::ranges::none_of(*nodes, lacks_udp)) return;
    for (auto& node : config.edit(key)->edit_untagged().list()->edit())
        if (lacks_udp(node)) node.edit_untagged().mapping()->set("udp", true);
}

}  // namespace

void run_builtin_hy_alpn(Mapping& config) {
    lowercase_config_keys(config);
    log_debug(LogCategory::Core, "run builtin script tolmo_hy_alpn");
    auto* proxies = config["proxies"].list();
    if (!proxies || std::ranges::none_of(*proxies, needs_alpn_list)) return;
    for (auto& proxy : config.edit("proxies")->list()->edit())
        if (needs_alpn_list(proxy)) {
            // The text is copied into the new list before the assignment replaces the value that
            // holds it: `h3` becomes `[h3]`.
            auto& alpn = *proxy.edit_untagged().mapping()->edit("alpn");
            alpn = List::of(Text(*alpn.text()));
        }
}

void let_nodes_carry_udp(Mapping& config) {
    set_missing_udp(config, "proxies");
    if (!config["proxy-providers"].untagged().mapping()) return;
    for (auto [name, value] : config.edit("proxy-providers")->edit_untagged().mapping()->edit()) {
        auto* provider = value.edit_untagged().mapping();
        if (!provider) continue;
        // An inline provider has its nodes in the configuration, so each is judged by its own type
        // and "udp", as under "proxies".
        if ((*provider)["type"].untagged() == Value("inline")) {
            set_missing_udp(*provider, "payload");
            continue;
        }
        // Works on a copy that is put back at the end. A missing override becomes `{udp: true}`,
        // and one with other keys keeps them. One that is no mapping, or already has a value for
        // "udp", is not written back.
        auto override = (*provider)["override"].untagged();
        if (override.is_null()) override = Mapping();
        if (!override.mapping() || !override["udp"].is_null()) continue;
        override.mapping()->set("udp", true);
        provider->set("override", std::move(override));
    }
}

void prune_proxy_group_references(Mapping& config) {
    auto const providers = provider_names(config);
    auto targets = target_names(config);
    // A provider's name under "proxies" is kept as well, even if the group doesn't use that
    // provider.
    for (auto const& [name, _] : providers) targets[name];
    // Stricter than the test for targets: a member without a name goes, and so does a number that
    // names no provider. Under "proxies", only texts are ever removed, so a 5 stays there.
    auto unknown_provider = [&](Value const& member) {
        auto const name = core_name(member.untagged());
        return !name || !providers.contains(*name);
    };
    auto unknown_target = [&](Value const& member) {
        auto* name = member.untagged().text();
        return name && !targets.contains(*name);
    };

    if (!config["proxy-groups"].list()) return;
    for (auto& item : config.edit("proxy-groups")->list()->edit()) {
        auto* group = item.edit_untagged().mapping();
        if (!group) continue;
        // Must come before the look at "use" below. A group whose providers are all unknown ends
        // up with an empty list, and its "proxies" are then pruned like those of a group without
        // providers.
        prune(*group, "use", unknown_provider);
        auto* used = (*group)["use"].list();
        if (used && !used->empty()) continue;
        auto const first = first_member(*group);
        prune(*group, "proxies", unknown_target);
        keep_lost_default(*group, first);
    }
}

// Returns a value of its own, not a reference, so it outlives the pruning of the list. Null stands
// for an empty or missing list.
Value first_member(Mapping const& group) {
    auto const& members = list_in(group["proxies"]);
    return members.empty() ? Value() : members[0];
}

// `[gone, DIRECT]` pruned to `[DIRECT]` gets `default-selected: gone`, while `[a, gone, DIRECT]`
// still has its first member and gets nothing. Nothing is set either if no member is left, or if
// the group already has a default.
void keep_lost_default(Mapping& group, Value const& first) {
    auto const& rest = list_in(group["proxies"]);
    bool const is_lost = !first.is_null() && !rest.empty() && std::ranges::find(rest, first) == rest.end();
    if (is_lost && !is_builtin_target(text_in(first)) && group["default-selected"].is_null())
        group.set("default-selected", first);
}

void prune_tunnel_proxy_references(Mapping& config) {
    auto* tunnels = config["tunnels"].untagged().list();
    if (!tunnels) return;
    auto targets = target_names(config);
    targets["GLOBAL"];  // which the core makes last, so that no group can hold it
    // Providers' names are not among these targets, so a tunnel that names one loses its "proxy".
    // An empty text counts as unknown whatever the set holds. A number or a missing key is left
    // alone.
    auto names_unknown = [&](Value const& tunnel) {
        auto* name = tunnel.untagged()["proxy"].untagged().text();
        return name && (name->empty() || !targets.contains(*name));
    };
    if (std::ranges::none_of(*tunnels, names_unknown)) return;
    for (auto& tunnel : config.edit("tunnels")->edit_untagged().list()->edit())
        if (names_unknown(tunnel)) tunnel.edit_untagged().mapping()->remove("proxy");
}

// `[p]` and `1` give true, `[]` and `0` give false. For a list only its length counts, not what is
// in it.
bool has_any(Value const& setting) {
    auto const& value = setting.untagged();
    return value.list() ? !value.list()->empty()
                        : value.boolean(false) || value.integer<int>().value_or(0) != 0;
}

bool has_unnamed_members(Value const& group) {
    static constexpr std::string_view keys[] = {"use", "include-all", "include-all-proxies",
                                                "include-all-providers"};
    return std::ranges::any_of(keys, [&](std::string_view key) { return has_any(group[key]); });
}

std::size_t weight_of_members(Mapping const& config) {
    auto const weight_of = [](Value const& name) {
        return 16 + core_name(name.untagged()).value_or("").size();
    };
    // Providers are counted once for the configuration, not once for each group that uses them,
    // and even if no group does.
    std::size_t all_nodes = 0, weight = 10'000 * mapping_in(config["proxy-providers"]).size();
    for (auto const& node : list_in(config["proxies"])) all_nodes += weight_of(node.untagged()["name"]);
    for (auto const& item : list_in(config["proxy-groups"])) {
        auto const& group = item.untagged();
        for (auto const& member : list_in(group["proxies"])) weight += weight_of(member);
        // Comes on top of the members that the group also names, so a node can count twice in one
        // group. "include-all-providers" adds nothing here, since the providers are already in the
        // sum.
        if (has_any(group["include-all"]) || has_any(group["include-all-proxies"])) weight += all_nodes;
    }
    return weight;
}

}  // namespace tolmo
