// New items for the list of profiles. Each carries the content of its file, until `edit_profiles` (see
// config/profile_list.h) has written it.
//
//     profiles.push_item(new_local_profile(form, content));
#pragma once

#include "brask-tolmo-profile/profiles.h"

namespace tolmo {

// The merge document and the script that all profiles share.
std::vector<PrfItem> new_shared_items();

// A profile of the user's own; without `content` it gets an empty configuration.
PrfItem new_local_profile(ProfileCreate const& form, std::optional<Text> content);

// A downloaded subscription.
struct RemoteProfileData {
    Text url;  // in its normal form
    Text file_data;
    std::optional<PrfExtra> extra = {};
    std::optional<std::uint64_t> update_interval = {};  // minutes
    std::optional<Text> home = {};
    std::optional<Text> file_name = {};
    bool needs_core_agent = false;  // as in `PrfItem`
    bool through_proxy = false;
};

// Keeps the form's option, so that a refresh is made like the first download.
PrfItem new_remote_profile(ProfileCreate const& form, RemoteProfileData data);

// Puts a new download into the item `uid`, and adds the companions that it lacks. Fails if the item is no
// longer the subscription at `url`. `given` is the option that came with the request for the refresh.
Result<> take_refresh(IProfiles& profiles, std::string_view uid, std::string_view url,
                      std::optional<PrfOption> const& given, RemoteProfileData data);

// Adds the items to the list that can be laid over the profile with this option and that it doesn't have
// yet, and names them in it.
void add_companions(IProfiles& profiles, PrfOption& option);

}  // namespace tolmo
