// Which geo data the core lacks. It refuses every configuration that refers to them, so such a one is built without what
// needs them, until GeoDataDownload has brought them.
//
//     runtime.missing_geo_data = leave_out_missing_geo_data(config);     // {"GeoSite.dat"}
#pragma once

#include <filesystem>
#include <set>

#include "brask-tolmo-config-render/missing_geo_data.h"

namespace tolmo {

// Where the core looks for one of its geo data (missing_geo_data.h), or would put them.
std::filesystem::path find_geo_data(std::filesystem::path const& folder, std::string_view name);
// Whether the core would take the file. It replaces one that isn't usable, directly from the internet.
bool is_usable_geo_data(std::filesystem::path const& file);
// The same for what is yet to be saved there.
bool is_usable_geo_data(std::filesystem::path const& file, std::string const& content);

std::set<std::string> leave_out_missing_geo_data(Mapping& config);

}  // namespace tolmo
