// The files that keep the configuration: "config.yaml", "tolmo.yaml" and "profiles.yaml".
//
//     auto settings = load_settings(core_config, notices);
//     settings.language = "de";
//     TRY(save_settings(settings));
//
// Loading never fails. Each value that can't be read is replaced by its default. A copy of the file is then kept beside
// it, and `notices` tells the user. The file itself stays as it is until the next save.
#pragma once

#include "brask-tolmo-profile/profiles.h"
#include "config/brask.h"
#include "config/document_notices.h"
#include "config/tolmo.h"

namespace tolmo {

IBraskTemp load_core_config(DocumentNotices& notices);
ITolmo load_settings(IBraskTemp const& core, DocumentNotices& notices);
// The core listens on the ports of "config.yaml", so the settings show these. A kill between the saves of both files leaves
// others in "tolmo.yaml", as can an edit by hand or a backup.
void take_ports(ITolmo& settings, IBraskTemp const& core);
// Without `items` if nothing of the file could be read: then nothing may be concluded from their absence.
IProfiles load_profiles(DocumentNotices& notices);

// The content of "config.yaml", without what can't be used. Fails if nothing can.
Result<IBraskTemp> parse_core_config(std::string_view text, std::vector<LostValue>& lost);

Result<> save_core_config(IBraskTemp const& config);
Result<> save_settings(ITolmo const& settings);
Result<> save_profiles(IProfiles const& profiles);

// Whether the file says already what was last loaded from it or saved, apart from its form. Without this, a save at
// the program's end would replace what the user has changed there by hand.
bool is_stored(IBraskTemp const& config);
bool is_stored(ITolmo const& settings);
bool is_stored(IProfiles const& profiles);

}  // namespace tolmo
