// The folder of "external-ui", which the core fills with the page of a dashboard. It downloads that page whenever the
// folder is empty at a start or a reload, and takes no other configuration before the download has ended: with a silent
// site, for 90 seconds. So a file of ours always lies there, and the program asks for the download once the core runs
// (core/manager/dashboard_download.h).
#pragma once

#include <filesystem>
#include <optional>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo {

// Below the config root. Each dashboard has a folder of its own there.
inline constexpr std::string_view dashboard_folder = "ui";
inline constexpr std::string_view dashboard_mark = ".brask-tolmo";

// Gives a configuration's dashboard a folder there that holds no page from another address.
void set_dashboard_folder(Mapping& config);

// The file's name relative to the config root, if the configuration has a dashboard, whose folder has been set.
std::optional<std::string> dashboard_mark_file(Mapping const& config);

// Creates folder and file if they are missing.
Result<> mark_dashboard_folder(Mapping const& config, std::filesystem::path const& config_root);

}  // namespace tolmo
