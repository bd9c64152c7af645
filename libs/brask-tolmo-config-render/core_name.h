// The names of proxies, groups and providers. Some are written without quotes and read as numbers: the core
// makes a text of these again.
//
//     core_name(proxy["name"])                                  // `name: 2024` is called "2024"
#pragma once

#include <optional>

#include "data/value.h"

namespace tolmo {

// None for what can't be a name, such as a tagged value.
std::optional<Text> core_name(Value const& value);
// That of a node or a group.
std::optional<Text> core_name_of(Value const& item);

// The name of a key, such as a provider's: the core keeps its spelling, as in `007: {…}`.
std::optional<Text> core_key_name(Value const& key);

}  // namespace tolmo
