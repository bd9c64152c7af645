/*
 * Records the settings' values for a list of places in a configuration, compares later states with
 * them, and writes them back. take_guarded_keys fixes the order of the places; `own` and the
 * snapshots run parallel to it and are matched by index alone, so snapshots that are compared must
 * come from the same guard.
 */
#include "brask-tolmo-config-render/guard.h"

#include "brask-tolmo-config-render/config_keys.h"
#include "brask-tolmo-config-render/keys.h"

namespace tolmo {

namespace {

std::string name(GuardedKeys::Place const& place) {
    std::string name = place.section.empty() ? "" : std::string(place.section) + ".";
    if (auto* key = place.key.text()) name += *key;
    return name;
}

}  // namespace

std::vector<Value> present_tun_keys(Mapping const& base) {
    std::vector<Value> keys = {"enable"};
    // Null counts as unset, so "mtu: null" in the base leaves that key unguarded.
    if (auto* tun = base["tun"].mapping())
        for (auto key : tun_keys)
            if (!(*tun)[key].untagged().is_null()) keys.emplace_back(key);
    return keys;
}

GuardedKeys take_guarded_keys(Mapping const& config, std::vector<Value> const& tun_keys,
                              AcceptedOverride const& accepted) {
    GuardedKeys guard;
    auto add = [&](std::string_view section, Value const& key, std::optional<Value> value) {
        guard.places.push_back({section, key});
        guard.own.push_back(std::move(value));
    };
    // A missing key is recorded too, without a value, so that restoring can remove it if a
    // document adds it.
    for (auto key : guarded_keys) {
        auto* value = config.find(key);
        add("", key, value ? std::optional(*value) : std::nullopt);
    }
    if (auto* tun = config["tun"].mapping())
        for (auto const& key : tun_keys)
            if (auto* value = tun->find(key)) add("tun", key, *value);
    for (auto const& [key, value] : accepted.dns) add("dns", key, value);
    if (accepted.hosts) add("", "hosts", accepted.hosts);
    return guard;
}

GuardSnapshot snapshot_guarded_keys(GuardedKeys const& guard, Mapping const& config) {
    GuardSnapshot snapshot;
    for (auto const& [section, key] : guard.places) {
        // With "tun: off" there is no mapping to look in, and each guarded key of "tun" reads as
        // missing.
        auto* inside = section.empty() ? &config : config[section].untagged().mapping();
        auto* value = inside ? inside->find(key) : nullptr;
        snapshot.push_back(value ? std::optional(*value) : std::nullopt);
    }
    return snapshot;
}

std::vector<std::string> collect_discarded_keys(GuardedKeys const& guard, GuardSnapshot const& before,
                                                GuardSnapshot const& after) {
    std::vector<std::string> discarded;
    for (std::size_t i = 0; i < guard.places.size(); ++i)
        if (before[i] != after[i] && after[i] != guard.own[i]) discarded.push_back(name(guard.places[i]));
    return discarded;
}

// Only top-level places can lack a value of their own, which is why the removal ignores the
// section. Sections are written key by key, so their unguarded entries survive.
void restore_guarded_keys(GuardedKeys const& guard, Mapping& config) {
    // All removals come first: each moves the last entry into the gap, which affects the key order.
    for (std::size_t i = 0; i < guard.places.size(); ++i)
        if (!guard.own[i]) config.remove(guard.places[i].key);
    for (std::size_t i = 0; i < guard.places.size(); ++i) {
        auto const& [section, key] = guard.places[i];
        if (guard.own[i]) (section.empty() ? config : edit_section(config, section)).set(key, *guard.own[i]);
    }
}

}  // namespace tolmo
