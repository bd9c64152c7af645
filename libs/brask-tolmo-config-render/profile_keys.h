// Keys that a subscription may not set: those that would open ports of this machine or end the core, and those that
// can't work here. The user's own profiles may set them, and so may merge documents and scripts, which are applied later.
//
//     auto removed = remove_foreign_profile_keys(profile);      // {"listeners", "external-ui-name: \"../x\""}
#pragma once

#include <string>
#include <vector>

#include "data/value.h"

namespace tolmo {

// Expects lowercase keys. Returns the removed keys, without those that had no effect, such as an empty list. A value
// is named only where another one would have stayed: the others may hold passwords.
std::vector<std::string> remove_foreign_profile_keys(Mapping& profile);

// To be called once the user's documents are applied. These can make a list of the user's own, of another type or from another
// file, out of a provider in the subscription that has the same name. Its nodes must not be reached over the subscription's,
// which would learn their logins.
void keep_own_lists_from(Mapping const& subscription, Mapping& config);

}  // namespace tolmo
