// Which geo data the core lacks. A configuration is built without what needs them, until GeoDataDownload has brought them.
//
//     runtime.missing_geo_data = leave_out_missing_geo_data(config);     // {"GeoSite.dat"}
#pragma once

#include <filesystem>
#include <set>

#include "brask-tolmo-config-render/missing_geo_data.h"

namespace tolmo {

// Where the core looks for one of its geo data (geo_conditions.h), or would put them.
std::filesystem::path find_geo_data(std::filesystem::path const& folder, std::string_view name);

// What a file is to the core.
enum class GeoDataState : std::uint8_t {
    Usable,
    Empty,       // it finds nothing there
    Damaged,     // it would download another one, directly from the internet, or end at some connection
    Incomplete,  // the same, but usable with `list_of_china` at its end
};
// The core takes no lists without that of China. An empty one does.
inline constexpr std::string_view list_of_china = "\n\4\n\2CN";
// What is added to the name of a damaged file, so that the core leaves it alone.
inline constexpr std::string_view damaged_extension = ".damaged";
// Looks at the whole file, but only once as long as it doesn't change. A missing one counts as empty, and one that can't be
// read, such as a named pipe, as damaged.
GeoDataState look_at_geo_data(std::filesystem::path const& file);
// Looks at a content that is yet to be saved there.
GeoDataState look_at_geo_data(std::filesystem::path const& file, std::string_view content);
// What stands in for a missing file.
std::string empty_geo_data(std::string_view name);

// Looks at the rule sets of a configuration, downloaded ones too. A file counts as missing for a set if it lacks a list
// that the set names, since the core would pass over that rule. `missing` are files that count as missing in any case.
ListsWithoutGeoData lists_without_geo_data(Mapping const& config,
                                           std::set<std::string_view> const& missing = {});

// Returns what the configuration has needed of the missing files.
std::set<std::string> leave_out_missing_geo_data(Mapping& config, std::set<std::string_view> missing = {});
// All to which a configuration refers, also what is there.
std::set<std::string> needed_geo_data(Mapping config);

}  // namespace tolmo
