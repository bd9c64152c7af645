// Which build of the core the settings select. The name becomes a program's path, and may have come with a
// patch or a restored backup, so anything but a known build counts as the default one.
//
//     auto const program = TRY(core_program(selected_core(settings)));
#pragma once

#include <algorithm>

#include "base/white_space.h"
#include "config/tolmo.h"

namespace tolmo {

inline std::string_view selected_core(ITolmo const& settings) {
    auto const build = std::ranges::find(core_builds, trimmed(value_of<&ITolmo::brask_core>(settings)));
    return build != core_builds.end() ? *build : core_builds.front();
}

}  // namespace tolmo
