// brask-tolmo-gio, which does what the program needs of the desktop's tools `gsettings` and `gio`. Those in PATH can be
// Anaconda's or Homebrew's, and so can the libraries in LD_LIBRARY_PATH: they write to a file of their own, which no
// other program reads.
//
//     Program const tool{.path = TRY(gio_tool()),
//                        .arguments = {"set", schema, key, value},
//                        .environment = {{"LD_LIBRARY_PATH", ""}}};
#pragma once

#include "platform/child.h"

namespace tolmo {

// Tests name another tool by the variable BRASK_TOLMO_GIO.
Result<std::filesystem::path> gio_tool();

}  // namespace tolmo
