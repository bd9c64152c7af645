// Where the program keeps its files. All files of a user are below one folder.
//
// Nothing is remembered between calls: a changed environment counts at once. A function creates its
// folder only where that is said.
//
//     auto const file = TRY(profiles_path());
#pragma once

#include <filesystem>
#include <string>

#include "base/failure.h"

namespace tolmo {

Result<std::filesystem::path> app_home_dir();
Result<std::filesystem::path> core_home_dir();        // the core's "-d"; created
Result<std::filesystem::path> brask_config_path();    // the core's base configuration
Result<std::filesystem::path> tolmo_config_path();    // the settings
Result<std::filesystem::path> dns_config_path();      // the user's own DNS settings
Result<std::filesystem::path> runtime_config_path();  // what the core runs with
Result<std::filesystem::path> profiles_path();        // the list of profiles
Result<std::filesystem::path> app_profiles_dir();     // and their files
Result<std::filesystem::path> app_icons_dir();
Result<std::filesystem::path> local_backup_dir();  // created

Result<std::filesystem::path> app_logs_dir();
Result<std::filesystem::path> app_log_file_path();
Result<std::filesystem::path> service_logs_dir();  // created if possible
Result<std::filesystem::path> sidecar_logs_dir();  // created if possible
Result<std::filesystem::path> core_log_file_path(bool service_runs_core);

// What is shipped with the program.
Result<std::filesystem::path> app_resources_dir();
// Among the resources, else beside the program. Its installer and uninstaller lie in the same folder.
Result<std::filesystem::path> service_exe_path();

// A path as text, if it is valid UTF-8.
Result<std::string> path_to_string(std::filesystem::path const& path);

Result<> remove_file_if_exists(std::filesystem::path const& file);

}  // namespace tolmo
