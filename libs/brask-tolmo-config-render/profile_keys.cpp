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
    {"interface-name", is_missing_interface},
    // It needs a right that only the service's core has, and which core will run isn't known yet. Without the
    // right, every connection fails.
    {"routing-mark", always},
};

bool has_effect(Value const& value) {
    if (auto const* mapping = value.mapping())
        return !mapping->empty() && core_boolean((*mapping)["enable"]).value_or(true);
    if (auto const* list = value.list()) return !list->empty();
    return !value.is_null() && value != Value("") && value != Value(0);
}

// The core takes a tagged key for the plain one, which the program would neither find nor replace.
void untag_keys(Mapping& config, std::string_view section) {
    auto const* mapping = config[section].untagged().mapping();
    if (!mapping || std::ranges::none_of(*mapping, [](Entry const& entry) { return entry.key.tag(); }))
        return;
    Mapping plain;
    for (auto const& [key, value] : *mapping) plain.set(key.untagged(), value);
    config.set(section, std::move(plain));
}

}  // namespace

std::vector<std::string> remove_foreign_profile_keys(Mapping& profile) {
    for (auto section : {"dns", "tun"}) untag_keys(profile, section);
    std::vector<std::string> removed;
    for (auto const& [key, is_foreign] : foreign_keys) {
        auto const* value = profile.find(key);
        if (!value || !is_foreign(value->untagged())) continue;
        if (has_effect(value->untagged()))
            removed.push_back(is_foreign == always ? std::string(key) : describe_setting(key, *value));
        profile.remove_in_order(key);
    }
    return removed;
}

}  // namespace tolmo
