#include "platform/gio_tool.h"

#include <cstdlib>

#include "base/files.h"

namespace tolmo {

Result<std::filesystem::path> gio_tool() {
    if (auto const* named = std::getenv("BRASK_TOLMO_GIO")) return std::filesystem::path(named);
    auto const own = TRY(sibling_program("brask-tolmo-gio"));
    // The proxy must also be turned off once the program's folder has been deleted.
    return is_missing(own) ? "/usr/bin/gsettings" : own;
}

}  // namespace tolmo
