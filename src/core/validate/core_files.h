// What else than its configuration a core depends on.
//
//     auto const now = describe_files(core_files("tolmo-mihomo", home));    // other text once one of them has changed
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"

namespace tolmo {

// The program, and the geo data in the folder in which it runs. Some of these may be missing.
std::vector<std::filesystem::path> core_files(std::string_view build, std::filesystem::path const& home);

// A list that the core has downloaded to this place in its folder: its own copy, or the one of the service's core, which is
// copied from there only later.
Result<std::filesystem::path> downloaded_list(std::string_view path);

std::string describe_files(std::vector<std::filesystem::path> const& files);

}  // namespace tolmo
