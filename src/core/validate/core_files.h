// What else than its configuration a core depends on.
//
//     auto const now = describe_files(core_files("tolmo-mihomo"));    // other text once one of them has changed
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace tolmo {

// The program and its geo data. Some may be missing.
std::vector<std::filesystem::path> core_files(std::string_view build);

std::string describe_files(std::vector<std::filesystem::path> const& files);

}  // namespace tolmo
