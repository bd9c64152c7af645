// The folders that the system gives a program. Each call asks anew, so a changed environment counts at
// once.
#pragma once

#include <filesystem>
#include <string_view>

#include "base/failure.h"

namespace tolmo {

// The name of the program's own folders, from the build.
extern std::string_view const app_name;

// Below these every program has a folder of its own: $XDG_DATA_HOME or ~/.local/share,
// $XDG_CONFIG_HOME or ~/.config, and $XDG_CACHE_HOME or ~/.cache.
Result<std::filesystem::path> data_root();
Result<std::filesystem::path> config_root();
Result<std::filesystem::path> cache_root();

// Our own folder for sockets and whatever ends with the session. It exists, belongs to us and is closed
// to other users. Without $XDG_RUNTIME_DIR it lies among the user's data, or in /tmp if that path is too long
// for a socket; there, another user can take its name first.
Result<std::filesystem::path> runtime_folder();

// Where the program of this process lies now: the user may have moved its folder, and an update replaced the file.
Result<std::filesystem::path> own_program();

// Whether this process's program has been moved or updated since the process started.
bool own_program_has_changed();

// Whether a file has last been written before this process's program was installed or updated. Packages keep the times
// of their files.
bool is_as_old_as_own_program(std::filesystem::path const& file);

// What is shipped with the program: PREFIX/share/app_name, or the folder of the executable before the
// program is installed.
Result<std::filesystem::path> resource_root();

// Creates a folder, and what is missing above it, for us alone. A folder that exists and is ours is closed to
// others.
Result<> make_private_folder(std::filesystem::path const& folder);

}  // namespace tolmo
