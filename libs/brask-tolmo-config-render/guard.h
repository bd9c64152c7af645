// Some keys of the core's configuration belong to the program's settings. Merge documents and
// scripts may write there, but it doesn't last: the guard remembers the settings' values, names what
// was written over them, and puts them back.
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
// configuration, so this costs next to nothing.
using GuardSnapshot = std::vector<std::optional<Value>>;

struct GuardedKeys {
    struct Place {
        std::string_view section;  // "tun" or "dns"; empty for the top level
        Value key;
    };
    std::vector<Place> places;
    GuardSnapshot own;  // what the settings say, beside each place
};

// The keys of "tun" that the base configuration decides on.
std::vector<Value> present_tun_keys(Mapping const& base);

GuardedKeys take_guarded_keys(Mapping const& config, std::vector<Value> const& tun_keys,
                              AcceptedOverride const& accepted);
GuardSnapshot snapshot_guarded_keys(GuardedKeys const& guard, Mapping const& config);

// The entries that changed between two moments to something else than the settings say:
// "mixed-port", "tun.stack", "hosts".
std::vector<std::string> collect_discarded_keys(GuardedKeys const& guard, GuardSnapshot const& before,
                                                GuardSnapshot const& after);
void restore_guarded_keys(GuardedKeys const& guard, Mapping& config);

}  // namespace tolmo
