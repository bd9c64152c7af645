/*
 * Collects the files beside the configuration that a core reads, and turns their stamps into text,
 * so that comparing two strings shows a change.
 */
#include "core/validate/core_files.h"

#include <algorithm>

#include <fmt/format.h>
#include <unistd.h>

#include "base/files.h"
#include "brask-tolmo-runtime-bundle/destination.h"
#include "brask-tolmo-service-ipc/registration.h"
#include "utils/core_program.h"
#include "utils/dirs.h"

namespace tolmo {

std::vector<std::filesystem::path> core_files(std::string_view build, std::filesystem::path const& home) {
    std::vector<std::filesystem::path> files;
    for (auto const name : runtime_geodata_files) files.push_back(home / name);
    // Without a program for this build, the list is just shorter; nothing fails.
    if (auto program = core_program(build)) files.push_back(program.take());
    return files;
}

Result<std::filesystem::path> downloaded_list(std::string_view path) {
    auto const changed = [](std::filesystem::path const& file) {
        return stamp_of(file).value_or({}).changed;
    };
    // Of equal times the first wins, so the core's own copy is returned also when neither file has
    // a readable stamp.
    return std::ranges::max({TRY(core_home_dir()) / path, service_core_home(getuid()) / path}, {}, changed);
}

std::string describe_files(std::vector<std::filesystem::path> const& files) {
    std::string lines;
    for (auto const& file : files) {
        auto const stamp = stamp_of(file).value_or({});
        // The order of the files counts too, so describe_geo_data_in_use sorts them first.
        lines += fmt::format("{} {} {}\n", file.filename().native(), stamp.size, stamp.changed);
    }
    return lines;
}

}  // namespace tolmo
