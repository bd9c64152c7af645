// Which conditions of a profile need geo data, such as the list of a country's sites.
//
//     for_each_condition("AND,((NETWORK,udp),(GEOSITE,cn)),DIRECT", use)     // … use("geosite", "cn")
//     geo_data::file_for("geosite", "cn", config)                            // "GeoSite.dat"
#pragma once

#include <array>
#include <functional>
#include <string>
#include <string_view>

#include "data/value.h"

namespace tolmo {

// By the names that the core gives them when it downloads them.
namespace geo_data {

inline constexpr std::string_view sites = "GeoSite.dat", networks = "ASN.mmdb";
// Of countries; the second one with "geodata-mode".
inline constexpr std::string_view addresses = "geoip.metadb", addresses_as_list = "GeoIP.dat";
inline constexpr std::array all{sites, addresses, addresses_as_list, networks};

// In which the core looks this condition up. Empty if it needs none.
std::string_view file_for(std::string_view type, std::string_view value, Mapping const& config);
// The name of a list, in small letters: "cn" for "!CN@ads".
std::string list_name(std::string_view value);

}  // namespace geo_data

// For each condition of a rule, however deep it lies in others: its type in small letters, and its value up to the first
// bracket, quote, comma or colon. Also for a name in the settings: "geosite:cn", "a.example,geosite:cn" or "rule-set:a,b".
void for_each_condition(std::string_view rule,
                        std::function<void(std::string_view type, std::string_view value)> const& use);
// What it gives for a value with this name.
std::string_view as_condition_value(std::string_view name);

}  // namespace tolmo
