// A group serves connections only if a rule leads to it. These find out whether one does, and which other
// group could.
//
//     find_parent_selector(config["proxy-groups"], "Asia");     // "Proxy", a selector that lists "Asia"
#pragma once

#include "corelink/proxy.h"
#include "corelink/rule.h"
#include "data/value.h"

namespace tolmo {

// The first selector in "proxy-groups" that lists the group, without "GLOBAL".
std::optional<Text> find_parent_selector(Value const& groups, std::string_view group);

// Whether a rule leads to the group, through what the groups on the way use now.
bool find_group_selection(std::vector<corelink::Proxy> const& groups, corelink::Rules const& rules,
                          std::string_view target);

}  // namespace tolmo
