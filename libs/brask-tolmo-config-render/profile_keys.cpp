#include "brask-tolmo-config-render/profile_keys.h"

#include <algorithm>

#include "brask-tolmo-config-render/config_keys.h"
#include "brask-tolmo-config-render/keys.h"
#include "data/core_boolean.h"
#include "platform/network.h"

namespace tolmo {

namespace {

bool always(Value const&) { return true; }

// A folder below "external-ui", which is emptied and filled by a download.
bool is_no_plain_name(Value const& value) {
    auto const* name = value.text();
    return !name || *name == "." || *name == ".." ||
           name->view().find_first_of("/\\") != std::string_view::npos;
}

bool is_missing_interface(Value const& value) {
    auto const* name = value.text();
    return !name || (!name->empty() && !has_network_interface(name->str()));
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
    {"interface-name", is_missing_interface},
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

}  // namespace

std::vector<std::string> remove_foreign_profile_keys(Mapping& profile) {
    // The core reads this only at its start, and would go on with it under other profiles. Missing geo data are still
    // downloaded, and the program brings newer ones. Nobody needs to be told.
    profile.remove_in_order("geo-auto-update");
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
    return removed;
}

}  // namespace tolmo
