#include "utils/resources.h"

#include "base/files.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/core_home.h"
#include "brask-tolmo-runtime-bundle/destination.h"

namespace tolmo {

namespace {

using std::filesystem::path;

// The core may be reading the old file, so the new one takes its place whole. It keeps the shipped file's
// time: with that of the copy, a release that was built before the copy would count as older.
Result<> copy_resource_file(path const& shipped, path const& own) {
    TRY(save_file_atomically(own, TRY(read_bytes(shipped)), {.lasting = false}));
    std::error_code failed;
    if (auto const shipped_at = last_write_time(shipped, failed); !failed)
        last_write_time(own, shipped_at, failed);
    return {};
}

}  // namespace

void copy_shipped_resources(path const& resources, path const& home) {
    // A program that was installed for all users may not create it, and needn't.
    std::error_code failed;
    create_directories(resources, failed);
    if (failed || is_empty(resources, failed))
        return log_debug(LogCategory::Setup, "no resources are shipped; the core downloads what it needs");
    remove_unusable_files(home);
    for (auto name : runtime_geodata_files) {
        auto const shipped = resources / name, own = home / name;
        std::error_code not_shipped, missing;
        auto const shipped_at = last_write_time(shipped, not_shipped);
        auto const copied_at = last_write_time(own, missing);
        if (not_shipped || (!missing && copied_at >= shipped_at)) continue;

        if (auto copied = copy_resource_file(shipped, own); copied)
            log_debug(LogCategory::Setup, "resources copied '{}'", name);
        else
            log_error(LogCategory::Setup, "failed to copy resource {} to {}: {}", shown(shipped), shown(own),
                      copied.failure().full());
    }
}

}  // namespace tolmo
