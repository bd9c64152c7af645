// Whose the data folder is. Where root has taken it over, as under sudo, it becomes the current user's again.
//
//     if (auto allowed = refuse_root_in_foreign_home(); !allowed) return report(allowed.failure());
//     if (auto repaired = ensure_app_data_root_owner(home); !repaired) report(repaired.failure());
//     …                                                  // no other instance runs
//     for (auto const& left : remove_old_data_roots(home)) …
#pragma once

#include <filesystem>
#include <vector>

#include "base/failure.h"

namespace tolmo {

// Fails if this is root and the folders that it would write in are another user's, as under `sudo -E`: that user
// could no longer open them.
Result<> refuse_root_in_foreign_home();

// Call it before anything else touches the folder. Creates the folder if it is missing. One that is another
// user's is replaced by a copy; if that fails, the original stays as it was. Private files of another user are
// deleted.
Result<> ensure_app_data_root_owner(std::filesystem::path const& data_root);

// Deletes the originals that copies have replaced, and returns those that only their owner can delete. They hold the
// profiles' passwords.
std::vector<std::filesystem::path> remove_old_data_roots(std::filesystem::path const& data_root);

}  // namespace tolmo
