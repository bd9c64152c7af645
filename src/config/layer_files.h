// The files that keep the configuration: "config.yaml", "tolmo.yaml" and "profiles.yaml".
//
// Loading never fails. What can't be read is replaced by the defaults, and the log says why; the file stays
// as it is, and the first save over it sets it aside.
//
//     auto settings = load_settings();
//     settings.language = "de";
//     TRY(save_settings(settings));
#pragma once

#include "brask-tolmo-profile/profiles.h"
#include "config/brask.h"
#include "config/tolmo.h"
#include "utils/yaml_mapping.h"

namespace tolmo {

IBraskTemp load_core_config(PostNotice const& post_notice);
ITolmo load_settings();
// Without `items` if the file couldn't be read: then nothing may be concluded from their absence.
IProfiles load_profiles();

Result<> save_core_config(IBraskTemp const& config);
Result<> save_settings(ITolmo const& settings);
Result<> save_profiles(IProfiles const& profiles);

}  // namespace tolmo
