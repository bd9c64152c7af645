// The core's geo data say which rule a connection meets. So those from the addresses that a profile names ("geox-url")
// serve only configurations with the same addresses:
//
//     core/geosite.dat       a link to geo-data/in-use/geosite.dat
//     geo-data/in-use        a link to one of these folders
//     geo-data/shared/       from the core's own addresses
//     geo-data/DIGEST/       from those of a "geox-url"
//     geo-data/untried       a link to the latest that only a check has used yet; it goes with a later such one
//
// Each folder begins with the shipped files and the shared ones. Empty ones stand in for what is missing or damaged, until
// GeoDataDownload brings it. That also updates them. The running core does so only if a profile of the user's own or another
// program asks it to.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo {

// The name of the folder for a configuration.
std::string geo_data_folder(Mapping const& config);
// The folder for a configuration's text, as the program writes it.
std::string geo_data_folder(std::string_view yaml);
// A text of the user's as the program reads it; none if it can't be read.
std::optional<Mapping> core_keys_of_text(std::string_view yaml);

// Without the folder "geo-data", a core runs only with a configuration that needs none. Then this says what is wrong.
Result<> make_geo_data_folder();

// Makes the folder in which the core checks a configuration with these geo data: the folder itself, with links to all else in
// the core's own.
Result<std::filesystem::path> prepare_home_for_check(std::string const& folder);

// Gives the core's own folder the geo data for this configuration. A core that has run with others must have ended: it
// keeps in memory what it has loaded, and may still be downloading.
Result<> use_geo_data(Mapping const& config);
// Names, sizes and times of the files that the core uses now. If they differ from those at its start, it needs a restart: it
// keeps what it has read.
std::string describe_geo_data_in_use();

}  // namespace tolmo
