// The settings for names ("dns", "sniffer") without entries that need missing geo data (missing_geo_data.h).
//
// No name is asked for directly that a lost entry has asked for through a node which its server names ("#Main"). So if any
// entry of these is lost, this is who is asked:
//
//     nameserver-policy          certain names: servers of the profile, up to the first lost entry that has asked through a
//                                node, and behind it only for local names
//     proxy-server-nameserver    those of the nodes: servers of the profile, directly and by all entries that are left
//     direct-nameserver          those of direct connections: servers of the profile, directly, or two public ones if it
//                                has none for that
//     nameserver                 all others: public servers, through the stand-in group. By a false address from another
//                                server, a rule about addresses could connect a site directly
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
