// What the user does with his profiles and the items that he lays over them.
#pragma once

#include "config/config.h"
#include "core/manager/runtime_updater.h"
#include "core/notify/page_events.h"
#include "core/selection/selected_nodes_activator.h"
#include "core/validate/validator.h"

namespace tolmo {

// Adds a profile with the items that can be laid over it. `content` is that of a local one's file.
Result<> create_profile(Config& config, Wait const& wait, ProfileCreate const& form,
                        std::optional<std::string> const& content);

// What is absent in the patch stays. The core isn't told.
Result<> patch_profile(Config& config, SelectedNodesActivator& activator, Wait const& wait,
                       std::string const& uid, ProfilePatch const& patch);

// Moves an item to the place of another.
Result<> reorder_profile(Config& config, Wait const& wait, std::string const& active_uid,
                         std::string const& over_uid);

// Removes an item and what was laid over it alone, with their files. If it was the current profile, the core
// first has to run with the next one; if it can't, all stays as it was.
Result<> delete_profile(Config& config, RuntimeUpdater& updater, SelectedNodesActivator& activator,
                        PageEvents& events, Wait const& wait, std::string const& uid);

// Replaces the content of an item's file, and makes the core run with it if it is in use. If the new content
// is invalid, the old one stays and the user is told why. Without a new one nothing happens.
Result<ValidationOutcome> save_profile_file(Config& config, Validator& validator, RuntimeUpdater& updater,
                                            PageEvents& events, Wait const& wait, std::string const& uid,
                                            std::optional<std::string> const& content);

}  // namespace tolmo
