// New items for the list of profiles. Each carries the content of its file, until `edit_profiles` (see
// config/profile_list.h) has written it.
#pragma once

#include "brask-tolmo-profile/profiles.h"

namespace tolmo {

// The merge document and the script that all profiles share.
std::vector<PrfItem> new_shared_items();

// A profile of the user's own, without a content of his an empty one.
PrfItem new_local_profile(ProfileCreate const& form, std::optional<Text> content);

// Adds the items to the list that can be laid over the profile with this option and that it doesn't have
// yet, and names them in it.
void add_companions(IProfiles& profiles, PrfOption& option);

}  // namespace tolmo
