// The sandbox of the small programs that work on what comes from outside: scripts and pictures. Neither has a way to
// files, the network or other processes; the sandbox also denies them to one that exploits a bug in a library.
#pragma once

#include <span>

namespace tolmo {

// From here on the process can only compute, allocate memory, start threads of its own and use the files
// that are open. That holds for all its threads and can't be undone. Returns false on failure.
// It can also read what lies in these folders, unless the kernel is older than 5.13. No thread may run yet then.
bool confine(std::span<char const* const> readable_folders = {});

}  // namespace tolmo
