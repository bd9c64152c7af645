// The stored list of profiles with the files of its items.
//
//     TRY(edit_profiles(config, wait, [&](IProfiles& profiles) -> Result<bool> {
//         TRY(profiles.patch_item(uid, patch));
//         return true;
//     }));
#pragma once

#include <functional>

#include "base/descriptor.h"
#include "base/files.h"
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
// Files that can't be removed stay, and are logged.
void remove_profile_files(std::vector<Text> const& names);

// The text of the current profile, which the core is about to check. What the core has taken stays in a file beside the
// profile's own one, whatever replaces that meanwhile or later, until the core has taken the newer text too.
//
//     CurrentText const text(profiles);
//     …
//     text.keep_as_accepted(*config.runtime.latest());
class CurrentText {
public:
    explicit CurrentText(IProfiles const& profiles);
    // Does nothing if this configuration was built from another text, or if it has been edited since, within the same file.
    void keep_as_accepted(IRuntime const& built) const;

private:
    std::filesystem::path file_;
    Descriptor text_;                 // still has it when another file has taken the place
    std::optional<FileStamp> stamp_;  // absent if there is none
};

// The list with that earlier text as the current profile's, if there is one.
std::optional<IProfiles> with_accepted_text(IProfiles profiles);
// For a list that replaces this one with all its files.
void remove_accepted_texts();
// Whether this file in the profiles' folder only repeats the text that its profile still has.
bool is_unchanged_accepted_text(std::filesystem::path const& file);

}  // namespace tolmo
