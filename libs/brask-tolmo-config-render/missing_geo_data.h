// Without its geo data, such as the list of a country's sites, a rule finds nothing, or the core refuses the configuration.
// This leaves out what needs one of the missing files.
//
//     auto const left_out = leave_out_geo_data(config, {"GeoSite.dat", "geoip.metadb"}, {});
//
// Nothing may connect directly that the profile sends through a node. So the rules count up to the first lost one. From
// there on, local addresses are reached directly, and all else through the stand-in group. It has only nodes.
// If all of these are in lists that have yet to load, the core connects it directly until then, and so gets the lists.
// Passed over is just a lost rule like "GEOSITE,cn,DIRECT", which can't have led to a node. Lost entries of the sniffer and
// of "fake-ip-filter" cost no rules, though another rule of the profile may then meet a connection.
//
// While no entry of the settings for names ("dns") is lost, they stay: the profile decides who is asked. Else the stand-in
// group asks public servers. Asked for directly are only names for which the profile has servers in the local network, those of
// nodes, and those of sites that are connected directly.
#pragma once

#include <map>
#include <set>
#include <string>

#include "brask-tolmo-config-render/geo_conditions.h"

namespace tolmo {

// The missing files to which rule sets refer, by the sets' names in "rule-providers".
using ListsWithoutGeoData = std::map<std::string, std::set<std::string>>;

// Returns which of the missing files the configuration needs. Without any, it stays as it is.
std::set<std::string> leave_out_geo_data(Mapping& config, std::set<std::string_view> const& missing,
                                         ListsWithoutGeoData const& lists);

// Whether this is the stand-in group. It's the program's own affair: no list shows it, and no choice in it is stored.
bool is_stand_in_group(std::string_view name);

}  // namespace tolmo
