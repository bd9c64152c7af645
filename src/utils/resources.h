// The data files that the core needs, as they are shipped with the program.
#pragma once

#include <filesystem>

namespace tolmo {

// Copies them to a folder (core/validate/geo_data.h) where they are missing or older than the shipped ones. What can't be
// copied is logged.
void copy_shipped_resources(std::filesystem::path const& resources, std::filesystem::path const& home);

}  // namespace tolmo
