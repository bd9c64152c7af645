// What the core itself keeps in the folder in which it runs, whatever its configuration says.
//
//     remove_misplaced_folders(home);    // before the core reads a configuration
//
// A node of any profile or provider can have the core make a folder of any name there ("state-dir").
#pragma once

#include <filesystem>
#include <string_view>

namespace tolmo {

// Whether the core keeps a file of its own there: geo data, its cache, or the list of a provider without "path".
bool is_core_file(std::string_view destination);

// Removes folders in the places of these files. With one there, the core refuses every profile that needs the file.
void remove_misplaced_folders(std::filesystem::path const& home);

}  // namespace tolmo
