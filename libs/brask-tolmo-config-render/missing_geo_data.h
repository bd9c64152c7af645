// The core refuses a configuration that refers to geo data, such as the list of a country's sites, if it lacks the file.
// This leaves out what needs one of the missing files: rules, also inside AND, OR, NOT, sub-rules and rule sets, and
// settings of "dns" and "sniffer".
//
//     auto const left_out = leave_out_geo_data(config, {"GeoSite.dat", "geoip.metadb"}, chosen_node);
//
// Connections that such a rule sends out directly then go through a node. The other way round would give away what the
// user hides: from the first lost rule that uses a node, later ones that connect directly use that node too, but for
// addresses of the local network.
#pragma once

#include <array>
#include <set>
#include <string>

#include "brask-tolmo-config-render/chosen_nodes.h"
#include "data/value.h"

namespace tolmo {

// By the names that the core gives them when it downloads them.
namespace geo_data {
inline constexpr std::string_view sites = "GeoSite.dat", networks = "ASN.mmdb";
// Of countries; the second one with "geodata-mode".
inline constexpr std::string_view addresses = "geoip.metadb", addresses_as_list = "GeoIP.dat";
inline constexpr std::array all{sites, addresses, addresses_as_list, networks};
}  // namespace geo_data

// Returns which of the missing files the configuration needs. Without any, it stays as it is.
std::set<std::string> leave_out_geo_data(Mapping& config, std::set<std::string_view> const& missing,
                                         ChosenNode const& chosen_node);

}  // namespace tolmo
