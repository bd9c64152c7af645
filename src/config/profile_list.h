// The stored list of profiles with the files of its items.
//
//     TRY(edit_profiles(config, wait, [&](IProfiles& profiles) -> Result<bool> {
//         TRY(profiles.patch_item(uid, patch));
//         return true;
//     }));
#pragma once

#include <functional>

#include "config/config.h"

namespace tolmo {

struct ProfileFileNotWritten {
    std::string name, reason;
    // In one text, since the page gets only the outermost one of a failure.
    std::string message() const { return fmt::format("failed to write to file \"{}\": {}", name, reason); }
};

// The one way to change the list. `edit` gets a copy of the committed list and returns whether
// "profiles.yaml" is to be saved with it; this returns the same. Items that carry `file_data` have their files
// written first. If a write or the save fails, the list and those files stay as they were. Edits wait for each
// other, so `edit` must not wait for anything else.
Result<bool> edit_profiles(Config& config, Wait const& wait,
                           std::function<Result<bool>(IProfiles&)> const& edit);

// Writes "profiles.yaml" after edits that left that for later.
Result<> save_committed_profiles(Config& config, Wait const& wait);

// Adds the items that all profiles share, unless they are there. If the list couldn't be read, neither can
// be known, and it stays as it is.
Result<> add_shared_items(Config& config, Wait const& wait);

// Where an item's file lies. The list may come from elsewhere, so its names may lead anywhere: every path
// to such a file is made here, and refused if it would leave the folder.
Result<std::filesystem::path> profile_file_path(std::string_view name);

Result<std::string> read_profile_file(PrfItem const& item);
// Those that can't be removed stay, and are logged.
void remove_profile_files(std::vector<Text> const& names);

// The text with which the core has run is kept beside a subscription's newer one until the core has taken that too:
//
//     keep_accepted_text(item);                             // before an update
//     if (auto list = with_accepted_text(profiles)) …       // the current profile has its accepted text in this list
//     drop_accepted_text(profiles);                         // once the core has taken the current profile's own text
// Returns whether that was needed and possible: an earlier one stays.
bool keep_accepted_text(PrfItem const& item);
std::optional<IProfiles> with_accepted_text(IProfiles profiles);
void drop_accepted_text(IProfiles const& profiles);

}  // namespace tolmo
