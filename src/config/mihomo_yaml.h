// Core configurations as YAML texts, written as in the core's own documentation: with quotes around patterns such as
// '+.lan'.
#pragma once

#include <string>
#include <string_view>

#include "data/value.h"

namespace tolmo {

// Puts quotes around the wildcard patterns in each "fake-ip-filter:" list: +.lan becomes '+.lan'.
std::string quote_fake_ip_filter_patterns(std::string_view yaml);

// A core configuration, or a part of it, as the user gets to see it.
std::string render_mihomo_yaml(Value const& document);

}  // namespace tolmo
