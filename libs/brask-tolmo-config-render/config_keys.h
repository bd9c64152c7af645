// The top level of a core configuration: finding sections, and the form and order of the keys.
#pragma once

#include "data/value.h"

namespace tolmo {

// The mapping under a key, to be changed in place. Anything else that stands there gives way to an
// empty one, and so does a missing value, at the end. A tag is dropped.
Mapping& edit_section(Mapping& config, std::string_view key);

// Lower-cases the keys. Of two keys that become equal the later value counts, in the earlier one's
// place; what isn't under a text is dropped.
void lowercase_config_keys(Mapping& config);

// Puts the keys into the order in which the core's file is written: listeners and switches first,
// proxies and rules last.
void sort_config_keys(Mapping& config);

}  // namespace tolmo
