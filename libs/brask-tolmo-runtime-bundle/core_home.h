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

// Removes folders in the places of the core's files. It refuses every profile that needs such a file. The folder in which it
// unpacks a dashboard stays if the archive has made it unreadable, and then no other one can be unpacked.
void remove_unusable_files(std::filesystem::path const& home);

// For a core that has given up, with an exit code: a damaged cache, as after a full disk, ends each core that reads it, and
// little is lost with a sound one. Returns whether there was any.
bool remove_core_cache(std::filesystem::path const& home);

}  // namespace tolmo
