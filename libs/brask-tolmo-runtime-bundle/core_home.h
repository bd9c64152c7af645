// What the core itself keeps in the folder in which it runs, whatever its configuration says.
//
//     remove_unusable_files(home);    // before the core reads a configuration
//
// A node of any profile or provider can have the core make a folder of any name there ("state-dir").
#pragma once

#include <filesystem>
#include <string_view>

namespace tolmo {

// Whether the core looks for geo data there.
bool is_geo_data(std::string_view destination);

// Removes what would keep the core from running:
// - a folder in the place of one of its files. It refuses every profile that needs the file. The folder in which it unpacks
//   a dashboard stays if the archive has made it unreadable, and then no other one can be unpacked.
// - its cache, if pages are missing there, since the disk was full. It ends at each start.
void remove_unusable_files(std::filesystem::path const& home);

}  // namespace tolmo
