#include "brask-tolmo-config-render/profile_keys.h"

#include <algorithm>
#include <set>

#include "brask-tolmo-config-render/config_keys.h"
#include "brask-tolmo-config-render/keys.h"
#include "data/content.h"
#include "data/core_boolean.h"

namespace tolmo {

namespace {

bool always(Value const&) { return true; }

// A folder below "external-ui", which is emptied and filled by a download.
bool is_no_plain_name(Value const& value) {
    auto const* name = value.text();
    return !name || *name == "." || *name == ".." ||
           name->view().find_first_of("/\\") != std::string_view::npos;
}

struct ForeignKey {
    KeyName key;
    bool (*is_foreign)(Value const&);
    std::string_view section = "";
};
constexpr ForeignKey foreign_keys[] = {
    {"external-controller-tls", always},
    {"listeners", always},
    {"tunnels", always},
    {"ss-config", always},
    {"vmess-config", always},
    {"tuic-server", always},
    {"iptables", always},
    {"external-ui-name", is_no_plain_name},
    // Takes the place of the controller's own answers, or ends the core if that path is taken.
    {"external-doh-server", always},
    // Through one that this machine lacks, or that has no cable, nothing would go.
    {"interface-name", always},
    // Marks need a right that only the service's core has, and which core will run isn't known yet. Without the
    // right, every connection fails, and so does opening these two.
    {"routing-mark", always},
    {"external-controller-routing-mark", always},
    {"listen-routing-mark", always, "dns"},
    // Sets the machine's clock, if root runs the core.
    {"write-to-system", always, "ntp"},
    // With these, the profile's nodes could answer for the hosts from which geo data and dashboards come, which all
    // profiles share.
    {"custom-certifactes", always, "tls"},
};

// Of "tun", only these are taken. All others can decide what gets to the device at all, and a core can know more of them
// than we do.
constexpr KeyName harmless_tun_keys[] = {
    "disable-icmp-forwarding",
    "dns-hijack",
    "endpoint-independent-nat",
    "gso",
    "icmp-timeout",
    "mtu",
    "stack",
    "udp-timeout",
};
// Many subscriptions have these, and the program's own settings too. So nobody misses them.
constexpr KeyName tun_settings[] = {"auto-detect-interface", "auto-route", "device", "enable",
                                    "strict-route"};

bool has_effect(Value const& value) {
    if (auto const* mapping = value.mapping())
        return !mapping->empty() && core_boolean((*mapping)["enable"]).value_or(true);
    if (auto const* list = value.list()) return !list->empty();
    return !value.is_null() && value != Value("") && value != Value(0) && value != Value(false);
}

// Returns what was removed and had an effect.
Mapping remove_foreign_tun_keys(Mapping& profile) {
    Mapping taken, removed;
    auto const* tun = profile["tun"].untagged().mapping();
    if (!tun) return removed;
    for (auto const& [key, value] : *tun) {
        auto const* text = key.text();
        auto const is_one_of = [&](auto const& names) {
            return text && std::ranges::count(names, text->view()) > 0;
        };
        if (is_one_of(harmless_tun_keys))
            taken.set(key, value);
        else if (!is_one_of(tun_settings) && has_effect(value.untagged()))
            removed.set(key, value);
    }
    profile.set("tun", std::move(taken));
    return removed;
}

// By which the logins in a list reach others than the nodes in it.
constexpr KeyName ways_to_logins[] = {"dialer-proxy", "skip-cert-verify"};

// Of type "file", and without another one that downloads what it reads. It would read a list of the user's, and could lead
// the nodes in it over the subscription's own ("override: {dialer-proxy: …}"), which would get their logins.
Mapping providers_of_users_files(Mapping const& providers) {
    std::set<std::string_view> downloads;
    auto const path_of = [](Value const& provider) { return provider.untagged()["path"].untagged().text(); };
    for (auto const& [name, provider] : providers)
        if (auto const* path = path_of(provider);
            path && provider.untagged()["type"].untagged() == Value("http"))
            downloads.insert(*path);
    Mapping found;
    for (auto const& [name, provider] : providers)
        if (provider.untagged()["type"].untagged() == Value("file") &&
            (!path_of(provider) || !downloads.contains(*path_of(provider))))
            found.set(name, provider);
    return found;
}

// The core goes on without a list, as if the user had no such file. But a group without any other node would connect
// directly.
void keep_from_lists(Mapping& profile, std::vector<std::string>& removed) {
    for (std::string_view const section : {"proxy-providers", "rule-providers"}) {
        auto const* given = profile[section].untagged().mapping();
        auto const found = given ? providers_of_users_files(*given) : Mapping();
        if (found.empty()) continue;
        auto& providers = *profile.edit(section)->edit_untagged().mapping();
        for (auto const& [name, provider] : found) {
            auto changed = *provider.untagged().mapping();
            removed.push_back(describe_setting(fmt::format("{}.path", section), changed["path"]));
            changed.set("path", "downloads/none");
            // The user may put a list of their own there.
            changed.remove_in_order("dialer-proxy");
            for (auto const key : ways_to_logins)
                if (changed["override"].untagged().mapping())
                    edit_section(changed, "override").remove_in_order(key);
            providers.set(name, std::move(changed));
        }
        auto const has_no_other = [&](Value const& group) {
            auto const* used = group["use"].untagged().list();
            return used &&
                   std::ranges::all_of(*used, [&](Value const& name) { return found.contains(name); });
        };
        if (section == "rule-providers" || !profile["proxy-groups"].untagged().list()) continue;
        for (auto& group : profile.edit("proxy-groups")->edit_untagged().list()->edit())
            if (has_no_other(group.untagged()) && group.untagged()["empty-fallback"].is_null())
                group.edit_untagged().mapping()->set("empty-fallback", "REJECT");
    }
}

// A key or a certificate stands there itself, or the name of its file.
bool names_file(Value const& value) {
    auto const* text = value.untagged().text();
    if (!text || text->empty()) return false;
    return !text->view().contains("-----BEGIN ") || text->view().contains("..");
}

// In Base64, which a path could look like too.
bool has_plain_key(Value const& node) {
    auto const& type = node.untagged()["type"].untagged();
    return type == Value("wireguard") || type == Value("masque");
}

// The node's server would see whose they are.
bool remove_users_keys(Value& node) {
    auto const* given = node.untagged().mapping();
    if (!given) return false;
    auto rest = *given;
    for (auto const& [key, value] : *given) {
        bool const is_key = is_node_key(key, "certificate") || is_node_key(key, "private-key");
        if (auto inner = value; is_key && names_file(value))
            rest.remove_in_order(key);
        else if (remove_users_keys(inner))  // such as "plugin-opts"
            rest.set(key, std::move(inner));
    }
    if (rest == *given) return false;
    node.edit_untagged() = std::move(rest);
    return true;
}

void keep_from_keys(Mapping& parent, std::string_view list, std::vector<std::string>& removed) {
    auto const* given = parent[list].untagged().list();
    auto nodes = given ? *given : List();
    bool is_changed = false;
    for (std::size_t i = 0; i < nodes.size(); ++i)
        if (auto node = nodes[i]; !has_plain_key(node) && remove_users_keys(node)) {
            nodes.edit()[i] = std::move(node);
            is_changed = true;
        }
    if (!is_changed) return;
    parent.set(list, std::move(nodes));
    removed.push_back(fmt::format("{}.private-key", list));
}

}  // namespace

std::vector<std::string> remove_foreign_profile_keys(Mapping& profile) {
    // The core reads this only at its start, and would go on with it under other profiles. Missing geo data are still
    // downloaded, and the program brings newer ones. Nobody needs to be told.
    profile.remove_in_order("geo-auto-update");
    // This page would get the controller's secret, with which it could change where all traffic goes. Without it, the core
    // gets its usual one.
    profile.remove_in_order("external-ui-url");
    // At an address that this machine doesn't have, the core would open no port. Many subscriptions just say "*".
    profile.remove_in_order("bind-address");
    // It would let others in without the password that the user wants from them. This machine's own programs need none.
    profile.remove_in_order("skip-auth-prefixes");
    // The core remembers which name its DNS port has told for an address, and a later profile's connections to that address
    // would go by this name. TUN mode needs no such port.
    if (profile["dns"].untagged().mapping()) edit_section(profile, "dns").remove_in_order("listen");
    std::vector<std::string> removed;
    for (auto const& [key, is_foreign, section] : foreign_keys) {
        auto const* inside = section.empty() ? &profile : profile[section].untagged().mapping();
        auto const* value = inside ? inside->find(key) : nullptr;
        if (!value || !is_foreign(value->untagged())) continue;
        auto const name = section.empty() ? std::string(key) : fmt::format("{}.{}", section, key);
        if (has_effect(value->untagged()))
            removed.push_back(is_foreign == always ? name : describe_setting(name, *value));
        (section.empty() ? profile : edit_section(profile, section)).remove_in_order(key);
    }
    if (auto const tun = remove_foreign_tun_keys(profile); !tun.empty())
        removed.push_back(describe_setting("tun", tun));
    keep_from_lists(profile, removed);
    keep_from_keys(profile, "proxies", removed);
    if (profile["proxy-providers"].untagged().mapping())
        for (auto [name, provider] : profile.edit("proxy-providers")->edit_untagged().mapping()->edit())
            if (auto* fields = provider.edit_untagged().mapping())
                keep_from_keys(*fields, "payload", removed);
    return removed;
}

void keep_own_lists_from(Mapping const& subscription, Mapping& config) {
    for (auto const& [name, provider] : Mapping(mapping_in(config["proxy-providers"]))) {
        auto const* found = mapping_in(subscription["proxy-providers"]).find(name);
        if (!found || !provider.untagged().mapping()) continue;
        auto const& given = found->untagged();
        auto own = *provider.untagged().mapping();
        bool const is_file = own["type"].untagged() == Value("file");
        if (own["type"] == given["type"] && (!is_file || own["path"] == given["path"])) continue;
        auto const remove_from = [](Mapping& fields, Value const& given) {
            for (auto const key : ways_to_logins)
                if (fields[key] == given[key]) fields.remove_in_order(key);
        };
        remove_from(own, given);
        if (own["override"].untagged().mapping())
            remove_from(edit_section(own, "override"), given["override"].untagged());
        edit_section(config, "proxy-providers").set(name, std::move(own));
    }
}

}  // namespace tolmo
