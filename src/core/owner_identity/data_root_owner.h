// Makes the data folder the current user's again, as after a start under sudo.
//
//     if (auto repaired = ensure_app_data_root_owner(home); !repaired) report(repaired.failure());
#pragma once

#include <filesystem>

#include "base/failure.h"

namespace tolmo {

// Call it before anything else touches the folder. Creates the folder if it is missing. One that is
// another user's is taken over or, where that is refused, replaced by a copy; if that fails, the original
// stays as it was. Private files of another user are deleted.
Result<> ensure_app_data_root_owner(std::filesystem::path const& data_root);

}  // namespace tolmo
