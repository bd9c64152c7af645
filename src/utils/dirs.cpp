#include "utils/dirs.h"

#include <unistd.h>

#include "base/files.h"
#include "base/system_error.h"
#include "base/utf8.h"
#include "brask-tolmo-logging/log.h"
#include "build_settings.h"
#include "platform/child.h"
#include "platform/folders.h"
#include "utils/home_entries.h"

namespace tolmo {

using std::filesystem::path;

namespace {

Result<path> created(path folder) {
    TRY(make_private_folder(folder));
    return folder;
}

// A missing log folder stops nothing: the code that writes there reports it.
Result<path> created_if_possible(path folder) {
    (void)make_private_folder(folder).ok();
    return folder;
}

}  // namespace

Result<path> app_home_dir() {
    return TRY(data_root().context("Failed to get the app home directory")) / build_settings::identifier;
}

Result<path> core_home_dir() { return created(TRY(home_path(HomeEntry::CoreHome))); }
Result<path> brask_config_path() { return home_path(HomeEntry::BaseConfig); }
Result<path> tolmo_config_path() { return home_path(HomeEntry::Settings); }
Result<path> dns_config_path() { return home_path(HomeEntry::DnsConfig); }
Result<path> runtime_config_path() { return home_path(HomeEntry::RuntimeConfig); }
Result<path> profiles_path() { return home_path(HomeEntry::ProfileList); }
Result<path> app_profiles_dir() { return home_path(HomeEntry::Profiles); }
Result<path> app_icons_dir() { return home_path(HomeEntry::Icons); }

Result<path> local_backup_dir() { return created(TRY(home_path(HomeEntry::Backups))); }

Result<path> app_logs_dir() { return home_path(HomeEntry::Logs); }
Result<path> app_log_file_path() { return TRY(app_logs_dir()) / "latest.log"; }
Result<path> service_logs_dir() { return created_if_possible(TRY(app_logs_dir()) / "service"); }
Result<path> sidecar_logs_dir() { return created_if_possible(TRY(app_logs_dir()) / "sidecar"); }

Result<path> core_log_file_path(bool service_runs_core) {
    if (service_runs_core) return TRY(service_logs_dir()) / "service_latest.log";
    return TRY(sidecar_logs_dir()) / "sidecar_latest.log";
}

Result<path> app_resources_dir() {
    auto root = resource_root();
    if (!root.ok()) {
        log_error(LogCategory::File, "Failed to get the resource directory: {}", root.failure().full());
        return root.failure().context("Failed to get the resource directory");
    }
    return *root / "resources";
}

Result<path> service_exe_path() {
    constexpr std::string_view name = "brask-tolmo-service";
    auto shipped = TRY(app_resources_dir()) / name;
    if (!is_missing(shipped)) return shipped;
    return sibling_program(name);
}

Result<std::string> path_to_string(path const& path) {
    if (find_invalid_utf8(path.native())) return fail("failed to get path from {:?}", path.native());
    return path.native();
}

Result<> remove_file_if_exists(path const& file) {
    std::error_code unknown;
    if (!std::filesystem::exists(file, unknown)) return {};
    if (unlink(file.c_str()) != 0) return SystemError();
    log_debug(LogCategory::File, "Removed file: {:?}", file.native());
    return {};
}

}  // namespace tolmo
