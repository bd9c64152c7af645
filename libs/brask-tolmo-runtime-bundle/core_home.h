// What the core itself keeps in the folder in which it runs, whatever its configuration says.
//
//     remove_misplaced_folders(home);    // before the core reads a configuration
//
// A node of any profile or provider can have the core make a folder of any name there ("state-dir").
#pragma once

#include <filesystem>
#include <string_view>

namespace tolmo {

// Whether the core looks for geo data there.
bool is_geo_data(std::string_view destination);

// Removes folders in the places of the core's files: with one there, the core refuses every profile that needs the file.
// The folder in which it unpacks a dashboard stays if the archive has made it unreadable, and then no other one can be
// unpacked.
void remove_misplaced_folders(std::filesystem::path const& home);

}  // namespace tolmo
