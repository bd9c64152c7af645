// The top level of a core configuration: finding sections, and the form and order of the keys.
#pragma once

#include <string>

#include "data/value.h"

namespace tolmo {

// The mapping under a key, for editing in place. Any other value is replaced with an empty mapping, and a
// missing key is appended. A tag is dropped.
Mapping& edit_section(Mapping& config, std::string_view key);

// Lowercases the keys. If two keys become equal, the one that was in lower case wins, as it does in the core,
// or else the later one, at the earlier position. Keys that are not strings are dropped.
void lowercase_config_keys(Mapping& config);

// Drops the tags of a section's keys. The core takes a tagged key for the plain one, which the program would neither
// find nor replace.
void untag_section_keys(Mapping& config, std::string_view section);

// Spells the keys of nodes, groups and providers as the program looks for them. The core takes "Payload" for "payload", and in
// a node "state_dir" for "state-dir".
void spell_item_keys(Mapping& config);
// Whether it takes a key of a node for this name, which is in lowercase.
bool is_node_key(Value const& key, std::string_view name);

// Puts the keys into the order in which the core's file is written: listeners and switches first,
// proxies and rules last.
void sort_config_keys(Mapping& config);

// For a notice: `interface-name: "wlan7"`. A long value loses its middle.
std::string describe_setting(std::string_view key, Value const& value);

}  // namespace tolmo
