/*
 * Finds the executable of the core: core_place says where a build belongs, and core_program takes
 * the first file there is, trying that place before the program's own folder, and the wanted build
 * before the other.
 */
#include "utils/core_program.h"

#include <sys/stat.h>
#include <unistd.h>

#include "base/files.h"
#include "brask-tolmo-faults/fault.h"
#include "platform/child.h"

namespace tolmo {

using std::filesystem::path;

namespace {

// Switches the suffix: "core" becomes "core-alpha", and "core-alpha" becomes "core".
path other_build(path core) {
    constexpr std::string_view alpha = "-alpha";
    auto name = core.filename().native();
    if (name.ends_with(alpha))
        name.resize(name.size() - alpha.size());
    else
        name += alpha;
    return core.replace_filename(name);
}

// What gzip has unpacked can't be run yet.
void make_executable(path const& core) {
    if (access(core.c_str(), X_OK) != 0) chmod(core.c_str(), 0755);
}

}  // namespace

Result<path> core_place(std::string_view build) {
    auto const beside_program = TRY(sibling_program(build));
    std::error_code missing;
    // Resolves a link to its target. If `sidecar` doesn't exist, this sets `missing` instead of
    // throwing, and the place beside the program is used.
    auto const folder = canonical(beside_program.parent_path() / "sidecar", missing);
    return missing ? beside_program : folder / build;
}

Result<path> core_program(std::string_view build) {
    auto const place = TRY(core_place(build)), beside_program = TRY(sibling_program(build));
    for (auto const& core : {place, other_build(place), beside_program, other_build(beside_program)}) {
        if (is_missing(core)) continue;
        make_executable(core);
        return core;
    }
    return fail("there is no core in {}", shown(place.parent_path()))
        .with(Fault{.values = {{"coreFolder", place.parent_path()}}});
}

}  // namespace tolmo
