// What lies in a folder.
//
//     for (auto const& file : list_folder(folder).value_or({})) …
//     if (!resolves_into(file, folder)) return fail("forbidden path");
#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "base/failure.h"

namespace tolmo {

// The paths of its entries, in the system's order. Fails with the system's own error (SystemError).
Result<std::vector<std::filesystem::path>> list_folder(std::filesystem::path const& folder);

// Removes a file, or a folder with all that it holds, readable or not. Links aren't followed.
// std::filesystem::remove_all would keep a descriptor open for each level, and others may have made more levels than we
// may open files.
Result<> remove_at_any_depth(std::filesystem::path const& place);

// Whether both exist and, with all links resolved, the file lies below the folder.
bool resolves_into(std::filesystem::path const& file, std::filesystem::path const& folder);

// Not empty, ".", ".." or a path, whether written with "/" or "\".
bool is_bare_file_name(std::string_view name);

}  // namespace tolmo
