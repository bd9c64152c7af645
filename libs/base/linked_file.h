// Replacing documents that users may keep in a folder of their own, with a symbolic link where the program looks.
//
//     TRY(save_behind_link(file, text, {.header = "# Nimbro Config"}));
//
// Only for folders in which no other user can put a link.
#pragma once

#include "base/files.h"

namespace tolmo {

// The file that a link leads to, be it there or not; any other file itself.
std::filesystem::path behind_links(std::filesystem::path file);

// Like save_file_atomically, but a link stays, and the file behind it is replaced.
Result<> save_behind_link(std::filesystem::path const& file, std::string_view content,
                          SaveOptions options = {});

}  // namespace tolmo
