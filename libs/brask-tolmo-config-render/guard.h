// Some keys of the core's configuration belong to the program's settings. Merge documents and
// scripts may write to them, but the guard saves the settings' values, reports which were overwritten, and
// restores them.
//
//     auto guard = take_guarded_keys(config, present_tun_keys(base), accepted);
//     auto before = snapshot_guarded_keys(guard, config);
//     …a merge document or script changes the configuration…
//     for (auto& key : collect_discarded_keys(guard, before, snapshot_guarded_keys(guard, config))) …
//     restore_guarded_keys(guard, config);
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "data/value.h"

namespace tolmo {

// What the DNS override put into a configuration.
struct AcceptedOverride {
    Mapping dns;
    std::optional<Value> hosts;
};

// One value for each guarded entry, or none where it is missing. The values are shared with the
// configuration, so a snapshot is cheap.
using GuardSnapshot = std::vector<std::optional<Value>>;

struct GuardedKeys {
    struct Place {
        std::string_view section;  // "tun" or "dns"; empty for the top level
        Value key;
    };
    std::vector<Place> places;
    GuardSnapshot own;  // the settings' value for each place
};

// The keys of "tun" that the base configuration sets.
std::vector<Value> present_tun_keys(Mapping const& base);

GuardedKeys take_guarded_keys(Mapping const& config, std::vector<Value> const& tun_keys,
                              AcceptedOverride const& accepted);
GuardSnapshot snapshot_guarded_keys(GuardedKeys const& guard, Mapping const& config);

// The entries that changed between two snapshots, to a value other than the settings':
// "mixed-port", "tun.stack", "hosts".
std::vector<std::string> collect_discarded_keys(GuardedKeys const& guard, GuardSnapshot const& before,
                                                GuardSnapshot const& after);
void restore_guarded_keys(GuardedKeys const& guard, Mapping& config);

}  // namespace tolmo
