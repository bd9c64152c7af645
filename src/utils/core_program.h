// Where the builds of the core lie: beside the program, or in the folder `sidecar` there. ./run makes that a link to the
// project's own one, so that a downloaded core outlasts every build of the program.
//
//     auto const program = TRY(core_program(selected_core(settings)));
#pragma once

#include <filesystem>
#include <string_view>

#include "base/failure.h"

namespace tolmo {

// Where this build belongs, whether it is there or not.
Result<std::filesystem::path> core_place(std::string_view build);

// The executable that runs as this build: where only one of the two builds is there, it serves as either.
Result<std::filesystem::path> core_program(std::string_view build);

}  // namespace tolmo
