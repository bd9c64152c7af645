#include "utils/resources.h"

#include "base/files.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/destination.h"

namespace tolmo {

namespace {

using std::filesystem::path;

// The core may be reading the old file, so the new one takes its place whole.
Result<> copy_resource_file(path const& shipped, path const& own) {
    return save_file_atomically(own, TRY(read_bytes(shipped)), {.lasting = false});
}

}  // namespace

void copy_shipped_resources(path const& resources, path const& home) {
    for (auto name : runtime_geodata_files) {
        auto shipped = resources / name;
        auto own = home / name;
        std::error_code not_shipped, missing;
        auto shipped_at = last_write_time(shipped, not_shipped);
        if (not_shipped) {
            log_debug(LogCategory::Setup, "failed to get modified '{}'", name);
            continue;
        }
        auto copied_at = last_write_time(own, missing);
        if (!missing && copied_at >= shipped_at) continue;
        if (auto copied = copy_resource_file(shipped, own); copied)
            log_debug(LogCategory::Setup, "resources copied '{}'", name);
        else
            log_error(LogCategory::Setup, "failed to copy resource {} to {}: {}", shown(shipped), shown(own),
                      copied.failure().full());
    }
}

}  // namespace tolmo
