// The addresses that the core's DNS server makes up for names. Only the core knows where they lead.
#pragma once

#include <string_view>
#include <vector>

#include "data/value.h"
#include "platform/address.h"

namespace tolmo {

std::vector<IpPrefix> fake_addresses(Mapping const& config);

// Those of a configuration's text, as write_core_yaml() writes it. Reads the section "dns" alone: the rest can
// be large, and this runs as root.
std::vector<IpPrefix> fake_addresses(std::string_view yaml);

}  // namespace tolmo
