// What else than its configuration a core depends on.
//
//     auto const now = describe_files(core_files("tolmo-mihomo", home));    // other text once one of them has changed
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace tolmo {

// The program, and the geo data in the folder in which it runs. Some of these may be missing.
std::vector<std::filesystem::path> core_files(std::string_view build, std::filesystem::path const& home);

std::string describe_files(std::vector<std::filesystem::path> const& files);

}  // namespace tolmo
