// The settings for names ("dns", "sniffer") without entries that need missing geo data (missing_geo_data.h).
//
// If any entry is lost, names are asked for through the stand-in group, at public servers. The profile's own are asked only
// for what is reached directly:
//
//     direct-nameserver          sites that the rules connect directly
//     proxy-server-nameserver    nodes
//     nameserver-policy          local names, and those of the entries up to the first lost one that has asked through a node
//                                which its server names ("#Main")
//
// So no name of another site is asked for directly that a lost entry has asked for through a node, and no false address from
// another server has a rule about addresses connect a site directly.
#pragma once

#include <functional>

#include "data/value.h"

namespace tolmo {

// Also notes each missing file that it meets, to name and download it. So nothing may be passed over.
using LacksData = std::function<bool(Value const& rule_or_name)>;

// Without `stand_in`, there are no nodes.
Mapping without_lost_names(Mapping dns, LacksData const& lacks_data,
                           std::function<std::string_view()> const& stand_in);

// From a list of names. Returns whether there was any.
bool remove_lost_names(Mapping& settings, std::string_view key, LacksData const& lacks_data);

}  // namespace tolmo
