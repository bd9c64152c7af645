// A group serves connections only if a rule leads to it. These find out whether one does, and which other
// group could.
//
//     find_parent_selector(config["proxy-groups"], "Asia");     // "Proxy", a selector that lists "Asia"
#pragma once

#include "corelink/proxy.h"
#include "data/name_map.h"
#include "data/value.h"

namespace tolmo {

// The first selector in "proxy-groups" that lists the group, without "GLOBAL".
std::optional<Text> find_parent_selector(Value const& groups, std::string_view group);

enum class Members : std::uint8_t { InUse, AlsoLater };  // which a group that chooses by itself may use

// Whether one of the rules' targets leads to the group: through what the groups on the way use, and through what a node is
// dialled.
bool find_group_selection(NameMap<corelink::Proxy> const& proxies, NameMap<bool> const& targets,
                          std::string_view group, Members members = Members::InUse);

}  // namespace tolmo
