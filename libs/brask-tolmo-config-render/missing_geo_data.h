// Without its geo data, such as the list of a country's sites, a rule finds nothing, or the core refuses the configuration.
// This leaves out what is lost: what needs one of the missing files.
//
//     auto const files = leave_out_geo_data(config, {"GeoSite.dat", "geoip.metadb"}, {});
//
// Outside the local network, nothing may connect directly that the profile sends through a node, whatever the user chooses
// meanwhile. So:
// - The rules count up to the first lost one that may have to do with nodes. Behind it, the local network is reached directly,
//   and all else through the stand-in group, which has only nodes.
// - Once the settings for names ("dns") have lost an entry that chooses a server, questions for names go through the stand-in
//   group, too, except for nodes, for sites that a rule connects directly, and for the local network. Entries before the first
//   lost one stay: they have the same servers asked as with all data.
// - Without an entry of "dns", names can have other addresses, so rules that go by addresses are lost as well. Without one of
//   the sniffer, all rules are.
//
// A profile whose nodes are all in lists connects directly until these have loaded: the core couldn't load them otherwise.
#pragma once

#include <map>
#include <set>
#include <string>

#include "brask-tolmo-config-render/geo_conditions.h"

namespace tolmo {

// The missing files to which rule sets refer, by the sets' names in "rule-providers".
using ListsWithoutGeoData = std::map<std::string, std::set<std::string>>;

// Returns which files the configuration needs and lacks, with those in `lists`. Without any, it stays as it is. Those in
// `without_china` lack only the list "CN".
std::set<std::string> leave_out_geo_data(Mapping& config, std::set<std::string_view> const& missing,
                                         ListsWithoutGeoData const& lists,
                                         std::set<std::string_view> const& without_china = {});

// Whether this is the stand-in group. It's the program's own affair: no list shows it, and no choice in it is stored.
bool is_stand_in_group(std::string_view name);

}  // namespace tolmo
